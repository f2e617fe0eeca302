// Loaded into npm, so that it chooses the packages for the Node.js that will run them.
Object.defineProperty(process, 'version', { value: process.env.ORVEL_NODE_VERSION });
// On Ctrl+C npm would go on for a minute, and take away what it and the next start have installed meanwhile. That start
// begins anew in any case.
process.on('SIGINT', () => process.kill(process.pid, 'SIGKILL'));
