import { runTool } from './setup/run.ts';

// Each process is checked with its own globals, so that a Node.js call in window code fails, and the other way round.
const PROJECTS = ['src/common', 'src/runtime', 'src/main', 'src/kestcore', 'src/renderer', 'src/canvas', '.'];

const results = await Promise.all(PROJECTS.map((project) => runTool('tsc', ['--project', project])));
if (results.includes(false)) process.exitCode = 1;
