/** The parameters of a call about one record. */
export type ById<Fields = unknown> = { id: string } & Fields;

/** The parameters of a call within one conversation. */
export type In<Fields = unknown> = { conversation_id: string } & Fields;
