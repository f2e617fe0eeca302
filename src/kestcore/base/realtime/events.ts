/** Sends one named frame to every connected window. Services get this function from the entry. */
export type Broadcast = (name: string, data: unknown) => void;
