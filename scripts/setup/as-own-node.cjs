// Loaded into npm, so that it chooses the packages for the Node.js that will run them.
Object.defineProperty(process, 'version', { value: process.env.ORVEL_NODE_VERSION });
