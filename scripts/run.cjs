// `node scripts/run.cjs FILE…` runs a script on the Node.js that comes with the packages. Plain JavaScript for whatever
// Node.js the machine has. No hook of npm brings the packages first: a person may have switched those off.
const { ownNode } = require('./install.cjs');
const { spawn } = require('node:child_process');

module.exports = function run(args) {
  const child = spawn(ownNode, args, { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    // On Windows the console has told the child already, and `kill` would end it in the middle of its work.
    process.on(signal, () => process.platform !== 'win32' && child.kill(signal));
  }
  child.once('exit', (status) => process.exit(status === null ? 1 : status));
};
if (require.main === module) module.exports(process.argv.slice(2));
