export type Credentials = Record<string, string>;

/** What a platform needs to answer in the place that a message came from. Only that platform reads it. */
export type ReplyAddress = Record<string, string | undefined>;

/** A direct message to the bot, or one in a group that mentions it. Platforms pass on no others. */
export interface IncomingMessage {
  /** The same when the platform delivers it again. */
  id: string;
  userId: string;
  userName?: string;
  chatId: string;
  /** What does not mention the bot stays unheard there, also a "yes". */
  isGroup?: boolean;
  /** The part of the chat that it was written in, where a chat has several. */
  thread?: string;
  /** The message that it replies to, by the id that `send` gives to the bot's own. */
  repliesTo?: string;
  /** What it quotes or passes on beside its own words. Not all of a message that the bot has written itself. */
  quoted?: string;
  /** Without the mention of the bot. Empty for a picture, a file and the like. */
  text: string;
  /** A picture, a file and the like came along with the text. */
  hasFiles?: boolean;
  address: ReplyAddress;
}

/** One connection, as its platform sees us. */
export interface Link {
  /** The platform closes all that it has opened when this fires. */
  signal: AbortSignal;
  /** The message is on disk when this returns, and may then be acknowledged. */
  receive(message: IncomingMessage): void;
  /** The connection is over. Whether and when there is another is not the platform's matter. */
  lose(reason: unknown): void;
  /** Tells the owner what keeps the bot from its work although it is connected, or that nothing does any more. */
  warn(warning?: string): void;
  /** Keeps these values among the credentials, for later connections. */
  remember(values: Credentials): void;
}

export interface Connection {
  botUsername?: string;
  /**
   * Shows in a group for whom the text is. Links in it open nothing by themselves, and nobody else is rung. Resolves to
   * the message's id where replies name it. The same key comes with a text that may have arrived before.
   */
  send(address: ReplyAddress, text: string, key: string): Promise<string | undefined>;
}

export interface Platform {
  /** Asks the platform about the credentials, and resolves with the bot's name. */
  test?(credentials: Credentials, signal: AbortSignal): Promise<string | undefined>;
  connect(credentials: Credentials, link: Link): Promise<Connection>;
}

/** The platform said no, and would again. Every other failure is worth another try. */
export class Refusal extends Error {}

export class RateLimit extends Error {
  readonly waitMs: number;

  constructor(waitSeconds: number) {
    super('The platform asks for a pause');
    this.waitMs = waitSeconds * 1_000;
  }
}
