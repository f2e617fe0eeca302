import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { markDescendants } from '../../base/acp/process-group.ts';

/** The library ends only the process that it started, and that is often a launcher such as npx. */
export class StdioTreeTransport extends StdioClientTransport {
  #closing: Promise<void> | undefined;

  override close(): Promise<void> {
    this.#closing ??= this.#closeTree();
    return this.#closing;
  }

  async #closeTree(): Promise<void> {
    const killRest = this.pid === null ? undefined : await markDescendants(this.pid);
    await super.close();
    await killRest?.();
  }
}
