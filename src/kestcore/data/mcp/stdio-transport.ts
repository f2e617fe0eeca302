import { parse } from 'node:path';
import { StdioClientTransport, type StdioServerParameters } from '@modelcontextprotocol/sdk/client/stdio.js';
import { markDescendants } from '../../base/acp/process-group.ts';
import { startPatience } from '../../base/waiting.ts';

/** Programs that first fetch the server that they start. Cut off in the middle, some never notice what is missing. */
const INSTALLERS = ['npx', 'npm', 'pnpm', 'pnpx', 'yarn', 'bunx', 'uvx', 'uv', 'pipx', 'deno', 'docker'];
const INSTALLATION_LIMIT_MS = 10 * 60_000;

/** Servers that are still being installed, though nobody waits for them any more, by how they were started. */
const installing = new Map<string, Promise<void>>();

/** The library ends only the process that it started, and that is often a launcher such as npx. */
export class StdioTreeTransport extends StdioClientTransport {
  #closing: Promise<void> | undefined;
  #hasSpoken = Promise.withResolvers<void>();
  #isInstalling: boolean;
  #key: string;

  constructor(parameters: StdioServerParameters) {
    super(parameters);
    const { command, args = [], env } = parameters;
    this.#isInstalling = [command, ...args.slice(0, 2)].some((word) => INSTALLERS.includes(parse(word).name));
    // A server that a wrong variable keeps silent looks like an installation, and would hold up the right one.
    this.#key = JSON.stringify([command, args, env]);
    // The client keeps these handlers beside its own.
    this.onmessage = this.onclose = () => {
      this.#isInstalling = false;
      this.#hasSpoken.resolve();
    };
  }

  override async start(): Promise<void> {
    // A second installation beside the first would damage both.
    await installing.get(this.#key);
    if (this.#closing) throw new Error('Closed before it started');
    await super.start();
  }

  override close(): Promise<void> {
    this.#closing ??= this.#isInstalling && this.pid !== null ? this.#leaveToFinish() : this.#closeTree();
    return this.#closing;
  }

  async #leaveToFinish(): Promise<void> {
    const patience = startPatience(INSTALLATION_LIMIT_MS, this.#hasSpoken.resolve);
    const end = async () => {
      await this.#hasSpoken.promise;
      patience.stop();
      installing.delete(this.#key);
      await this.#closeTree();
    };
    installing.set(this.#key, end());
  }

  async #closeTree(): Promise<void> {
    const killRest = this.pid === null ? undefined : await markDescendants(this.pid);
    await super.close();
    await killRest?.();
  }
}
