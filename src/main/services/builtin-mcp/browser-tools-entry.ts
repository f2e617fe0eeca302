export const BROWSER_TOOLS_ENTRY = import.meta.resolve(
  'chrome-devtools-mcp/out/Default/gen/src/bin/chrome-devtools-mcp.js',
);

export const BROWSER_TOOLS_FLAGS = [
  '--no-usage-statistics',
  '--no-performance-crux',
  '--no-page-id-routing',
  // Traces would be of the whole browser, which the bridge refuses.
  '--no-category-performance',
];
