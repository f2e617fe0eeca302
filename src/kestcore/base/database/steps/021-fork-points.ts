/**
 * Deletes the marks whose "cursor_id" begins with "before:" and leaves the other fork points
 * alone.
 */
export const forkPointsStep = `
-- Marks for the place before a turn were kept as if they were for its end, so a fork there had forgotten its last reply.
DELETE FROM fork_points WHERE cursor_id LIKE 'before:%';
`;
