import { clamp } from '../values/clamp.ts';

/** How the window's width is shared. Widths are in pixels, ratios in percent. */

export const SIDER_DEFAULT_WIDTH = 288;
export const SIDER_MIN_WIDTH = 200;
export const PREVIEW_DEFAULT_WIDTH = 480;
export const PREVIEW_MIN_WIDTH = 340;
export const PREVIEW_MAX_WIDTH = 1200;
/** @public For a page that shows a workspace panel; none does so far. */
export const WORKSPACE_DEFAULT_WIDTH = 260;

const MOBILE_SIDER_RATIO = 0.67;
const PREVIEW_GUTTER_WIDTH = 24;
const PREVIEW_MIN_RATIO = 20;
const CHAT_MIN_WIDTH = 360;
const CHAT_MIN_RATIO = 25;
const WORKSPACE_MIN_WIDTH = 220;
const WORKSPACE_MAX_WIDTH = 500;

export function getSiderMaxWidth(windowWidth: number): number {
  return Math.max(SIDER_MIN_WIDTH, Math.round(windowWidth * 0.5));
}

export function getMobileSiderWidth(windowWidth: number): number {
  return clamp(Math.round(windowWidth * MOBILE_SIDER_RATIO), 260, 420);
}

/** The widest preview that leaves the chat its room. */
export function getPreviewWidthCap(containerWidth: number, reservedWidth: number): number {
  return Math.max(PREVIEW_MIN_WIDTH, containerWidth - CHAT_MIN_WIDTH - reservedWidth - PREVIEW_GUTTER_WIDTH);
}

export interface WorkspaceLayoutInput {
  containerWidth: number;
  workspaceWidthPx: number;
  chatSplitRatio: number;
  workspaceEnabled: boolean;
  isDesktop: boolean;
  isMobile: boolean;
  isPreviewOpen: boolean;
  rightSiderCollapsed: boolean;
}

/**
 * Shares a conversation page between the chat, the preview and the workspace panel.
 * @public Without that panel, the style sheets come to the same widths and need not measure.
 */
export function computeWorkspaceLayout(input: WorkspaceLayoutInput) {
  const { containerWidth, workspaceEnabled, isDesktop, isPreviewOpen, rightSiderCollapsed } = input;

  const room = containerWidth - CHAT_MIN_WIDTH - (isPreviewOpen ? PREVIEW_MIN_WIDTH : 0);
  const effectiveWorkspaceWidthPx =
    workspaceEnabled && isDesktop && !rightSiderCollapsed
      ? clamp(input.workspaceWidthPx, WORKSPACE_MIN_WIDTH, Math.min(WORKSPACE_MAX_WIDTH, room))
      : 0;

  const toRatio = (width: number) => (width / Math.max(containerWidth - effectiveWorkspaceWidthPx, 1)) * 100;
  const isSplit = workspaceEnabled && isDesktop && isPreviewOpen;
  const dynamicChatMinRatio = Math.max(CHAT_MIN_RATIO, isSplit ? toRatio(CHAT_MIN_WIDTH) : 0);
  const previewMinRatio = Math.max(PREVIEW_MIN_RATIO, isSplit ? toRatio(PREVIEW_MIN_WIDTH) : 0);

  const screenWidth = containerWidth || (globalThis.innerWidth ?? 0);
  const mobileWorkspaceWidthPx = clamp(Math.round(screenWidth * 0.84), 300, Math.min(420, screenWidth - 20));
  const workspaceWidthPx = workspaceEnabled && input.isMobile ? mobileWorkspaceWidthPx : effectiveWorkspaceWidthPx;

  return {
    effectiveWorkspaceWidthPx,
    dynamicChatMinRatio,
    dynamicChatMaxRatio: Math.max(dynamicChatMinRatio, 100 - previewMinRatio),
    chatFlex: isDesktop && isPreviewOpen ? input.chatSplitRatio : 100,
    workspaceWidthPx,
    mobileWorkspaceWidthPx,
    mobileWorkspaceHandleRight: rightSiderCollapsed ? 0 : Math.max(0, Math.round(workspaceWidthPx) - 14),
    titleAreaMaxWidth: clamp(containerWidth - 520, 320, 820),
  };
}
