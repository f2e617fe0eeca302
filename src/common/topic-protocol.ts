/** What travels on one topic of the realtime socket as JSON-RPC 2.0: the window's calls, and the backend's notices. */
export interface TopicProtocol {
  calls: Record<string, (params: never) => unknown>;
  notices: Record<string, unknown>;
}

export type CallName<Protocol extends TopicProtocol> = keyof Protocol['calls'] & string;

export type CallParams<Protocol extends TopicProtocol, Name extends CallName<Protocol>> = Parameters<
  Protocol['calls'][Name]
>[0];

export type CallResult<Protocol extends TopicProtocol, Name extends CallName<Protocol>> = ReturnType<
  Protocol['calls'][Name]
>;

export type Notice<Protocol extends TopicProtocol> = {
  [Method in keyof Protocol['notices']]: { method: Method; params: Protocol['notices'][Method] };
}[keyof Protocol['notices']];

export class RpcError extends Error {
  override readonly name = 'RpcError';
  readonly code: number;
  readonly data: unknown;
  /** True when the window's client made it, because no usable answer came. */
  readonly transport: boolean;

  constructor(code: number, message: string, options: { data?: unknown; transport?: boolean; cause?: unknown } = {}) {
    super(message, { cause: options.cause });
    this.code = code;
    this.data = options.data;
    this.transport = options.transport ?? false;
  }
}
