/**
 * Stores teams, the slots of their members and the activity on their boards. A conversation fills
 * at most one slot, and deleting it removes the slot; deleting a team removes slots and activity
 * but leaves the conversations, which need a deletion of their own. Both activity indexes end in
 * "id", which gives entries with the same "created_at" a fixed order, so a page can go on exactly
 * after the last entry read.
 */
export const teamsStep = `
CREATE TABLE teams (
  id TEXT PRIMARY KEY,
  user_id TEXT NOT NULL,
  name TEXT NOT NULL,
  workspace TEXT NOT NULL,
  session_mode TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  archived_at INTEGER,
  -- The active run, as JSON. A team that has one at start-up was cut off, and goes on.
  run TEXT
) STRICT;

CREATE TABLE team_slots (
  slot_id TEXT PRIMARY KEY,
  team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
  conversation_id TEXT NOT NULL UNIQUE REFERENCES conversations ON DELETE CASCADE,
  role TEXT NOT NULL,
  name TEXT NOT NULL,
  -- The mail that no turn has taken yet, as JSON.
  queue TEXT NOT NULL DEFAULT '[]',
  is_paused INTEGER NOT NULL DEFAULT 0,
  is_working INTEGER NOT NULL DEFAULT 0
) STRICT;
CREATE INDEX team_slots_by_team ON team_slots (team_id);

-- Mail and tasks in one table, because the board reads them as one stream. "record" is the JSON that windows get.
CREATE TABLE team_activity (
  team_id TEXT NOT NULL REFERENCES teams ON DELETE CASCADE,
  id TEXT NOT NULL,
  kind TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  record TEXT NOT NULL,
  PRIMARY KEY (team_id, id)
) STRICT;
CREATE INDEX team_activity_by_time ON team_activity (team_id, created_at, id);
CREATE INDEX team_activity_by_kind ON team_activity (team_id, kind, created_at, id);
`;
