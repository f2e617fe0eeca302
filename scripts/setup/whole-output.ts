// Loaded into each test file's process: that one exits by force after its last test, and without this
// its last results would be lost whenever the runner is too busy to read them at once.
interface Pipe {
  setBlocking?(isBlocking: boolean): void;
}

const stdout: NodeJS.WriteStream & { _handle?: Pipe } = process.stdout;
stdout._handle?.setBlocking?.(true);
