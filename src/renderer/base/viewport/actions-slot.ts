/** On a phone, pages put their header's actions into the element with this id. */
export const TITLEBAR_ACTIONS_SLOT_ID = 'app-titlebar-actions-slot';
