// Only an extension can set a page's true zoom. The runtime calls this through the debugging pipe.
globalThis.setWindowZoom = async (windowId, factor) => {
  const [tab] = await chrome.tabs.query({ windowId });
  await chrome.tabs.setZoom(tab.id, factor);
};
