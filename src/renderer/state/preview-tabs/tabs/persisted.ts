import { isRecord, parseJson } from '../../../../common/values.ts';
import { SESSION_KEY_PREFIX } from '../../../base/auth/session.ts';
import { readStored } from '../../../base/platform/local-storage.ts';
import { asText } from '../../../base/values/fields.ts';
import { holdsText } from '../file-types.ts';
import type { PreviewTab, TabSet } from '../tab.ts';
import { parseTab } from './parse.ts';

const KEY_PREFIX = `${SESSION_KEY_PREFIX}preview.`;
const MAX_PERSISTED_TAB_CONTENT_CHARS = 80_000;
/** Text that no file holds would be lost at a quit. Twice this, with its original, is half of the storage. */
const MAX_PERSISTED_UNSAVED_CHARS = 1_200_000;
const MAX_PERSISTED_PREVIEW_STATES = 12;

/** The tabs that this page has had. In a browser, another page may show the same scope. */
const ownTabIds = new Set<string>();

/** False when the storage has no room, even without long texts and with half of the other scopes gone. */
export function persistPreviewState(scopeKey: string, set: TabSet): boolean {
  const key = previewStateStorageKey(scopeKey);
  for (const { id } of set.tabs) ownTabIds.add(id);
  const writeShort = () => write(key, toStoredSet(set, MAX_PERSISTED_TAB_CONTENT_CHARS));
  const attempts = [
    () => write(key, toStoredSet(set, MAX_PERSISTED_UNSAVED_CHARS)),
    writeShort,
    () => {
      prunePreviewStates(MAX_PERSISTED_PREVIEW_STATES / 2, key);
      writeShort();
    },
  ];
  for (const attempt of attempts) {
    try {
      attempt();
      prunePreviewStates(MAX_PERSISTED_PREVIEW_STATES, key);
      return true;
    } catch {
      // Most likely it is full. After the last attempt the caller tells the user.
    }
  }
  return false;
}

export function loadPreviewState(scopeKey: string): TabSet {
  return parseTabSet(readRecord(previewStateStorageKey(scopeKey)));
}

export function toStoredSet({ isOpen, tabs, activeTabId }: TabSet, maxUnsavedChars: number): TabSet {
  const kept = tabs.filter((tab) => tab.content_type !== 'url').map(toStoredTab);
  const short = kept.filter((tab) => isShortEnough(tab, maxUnsavedChars));
  return { isOpen, tabs: short, activeTabId: pickActive(short, activeTabId) };
}

export function parseTabSet(value: unknown): TabSet {
  const record = isRecord(value) ? value : {};
  const tabs = (Array.isArray(record.tabs) ? record.tabs : [])
    .flatMap((entry) => parseTab(entry) ?? [])
    .filter((tab) => tab.content_type !== 'url' && !tab.metadata?.truncated)
    .filter((tab) => (keepsContent(tab) ? isShortEnough(tab, Number.POSITIVE_INFINITY) : tab.metadata?.fileRef));
  const isOpen = record.isOpen === true && tabs.length > 0;
  return { isOpen, tabs, activeTabId: pickActive(tabs, asText(record.activeTabId)) };
}

function isShortEnough({ content, isDirty }: PreviewTab, maxUnsavedChars: number): boolean {
  return content.length <= (isDirty ? maxUnsavedChars : MAX_PERSISTED_TAB_CONTENT_CHARS);
}

function write(key: string, ownSet: TabSet): void {
  const previous = readRecord(key);
  const unsavedElsewhere = parseTabSet(previous).tabs.filter(({ id, isDirty }) => isDirty && !ownTabIds.has(id));
  const stored = { ...ownSet, tabs: [...ownSet.tabs, ...unsavedElsewhere] };
  // Only a change of the tabs makes a scope newer, not a look at it.
  const isSame = canonical(previous.tabs) === canonical(stored.tabs);
  const savedAt = isSame && typeof previous.savedAt === 'number' ? previous.savedAt : Date.now();
  localStorage.setItem(key, JSON.stringify({ ...stored, savedAt }));
}

/** Restoring a tab puts its fields into another order than opening it. */
function canonical(tabs: unknown): string {
  return JSON.stringify(Array.isArray(tabs) && tabs.map(parseTab));
}

function prunePreviewStates(limit: number, currentKey: string): void {
  const keys = listPreviewStateKeys();
  if (keys.length <= limit) return;
  const oldestFirst = keys
    .filter((key) => key !== currentKey)
    .map((key) => ({ key, savedAt: readRecord(key).savedAt }))
    .map(({ key, savedAt }) => ({ key, stamp: typeof savedAt === 'number' ? savedAt : 0 }))
    .sort((a, b) => a.stamp - b.stamp);
  for (const { key } of oldestFirst.slice(0, keys.length - limit)) localStorage.removeItem(key);
}

function previewStateStorageKey(scopeKey: string): string {
  return KEY_PREFIX + scopeKey;
}

function listPreviewStateKeys(): string[] {
  const keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index) ?? '');
  return keys.filter((key) => key.startsWith(KEY_PREFIX));
}

function readRecord(key: string): Record<string, unknown> {
  const record = parseJson(readStored(key) ?? '');
  return isRecord(record) ? record : {};
}

function toStoredTab(tab: PreviewTab): PreviewTab {
  if (tab.metadata?.agentActive) return { ...tab, metadata: { ...tab.metadata, agentActive: false } };
  return keepsContent(tab) ? tab : { ...tab, content: '', originalContent: '', isDirty: false };
}

function keepsContent({ content_type }: PreviewTab): boolean {
  return content_type === 'browser' || holdsText(content_type);
}

function pickActive(tabs: readonly PreviewTab[], wantedId: string | null | undefined): string | null {
  return (tabs.find(({ id }) => id === wantedId) ?? tabs[0])?.id ?? null;
}
