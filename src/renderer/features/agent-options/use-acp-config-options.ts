/*
 * Keeps a component in step with the configuration options of one conversation's agent. The
 * options live in a shared store: loads, changes and stream frames go through the functions of
 * `config-options.ts`, and the hook reads the result back from there. Each enabled view loads once
 * when mounted and again when its session becomes active or `revalidateAcpConfigOptions` is
 * called. Whether a load has finished, and how, is kept per view rather than in the store.
 */
import { useCallback, useEffect, useEffectEvent, useMemo, useState, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { useStore } from '../../base/react/store.ts';
import { getRuntimeView, subscribeRuntimeView } from '../../state/conversations/runtime-view.ts';
import {
  type ConfigOptionsPort,
  changeConfigOption,
  configStore,
  DEFAULT_CONFIG_OPTIONS_PORT,
  getConfigState,
  loadConfigOptions,
  NO_CONFIG,
  observeConfigOptions,
  selectConfigOption,
  selectThoughtLevel,
} from './config-options.ts';
import { useTeamConfig } from './team-config.ts';

export interface ConfigOptionsSource {
  conversation_id: string;
  /** Awaited before each load. */
  prepareRuntime?(): Promise<unknown>;
  /** Awaited before each change, in place of `prepareRuntime`. */
  prepareSetRuntime?(): Promise<unknown>;
  /**
   * Takes precedence over the port of a surrounding team. It should keep its identity between
   * renders, because a new port restarts the effect and loads again.
   */
  configOptionsPort?: ConfigOptionsPort;
  enabled?: boolean;
}

/**
 * Holds one object per mounted view, so two views of the same conversation are both refreshed and
 * are removed independently.
 */
const mountedViews = new Set<{ conversationId: string; refresh(): Promise<void> }>();

/** Makes the views of a conversation load its options again, as after a restart of its agent. */
export async function revalidateAcpConfigOptions(conversationId: string): Promise<void> {
  const views = [...mountedViews].filter((view) => view.conversationId === conversationId);
  await Promise.all(views.map((view) => view.refresh()));
}

export function useAcpConfigOptions(source: ConfigOptionsSource) {
  const team = useTeamConfig();
  const { conversation_id: id, prepareRuntime, prepareSetRuntime, enabled = true } = source;
  const port = source.configOptionsPort ?? team?.configOptionsPort ?? DEFAULT_CONFIG_OPTIONS_PORT;
  const { t } = useTranslation();
  // A disabled view reads the fixed `NO_CONFIG`, even if the store holds options for its id.
  const { configOptions, setStatus, pendingValues } = useStore(
    configStore,
    (all) => (enabled && all.get(id)) || NO_CONFIG,
  );
  const isRestarting = useSyncExternalStore(subscribeRuntimeView, () => enabled && isRuntimeRestarting(id));
  // Carries the id so that a result for the former conversation is not taken for this one's after
  // a switch.
  const [outcome, setOutcome] = useState<{ id: string; isReady: boolean }>();

  const reload = useCallback(async () => {
    await prepareRuntime?.();
    return loadConfigOptions(id, port);
  }, [id, port, prepareRuntime]);
  // Lets the effect call the newest `prepareRuntime` without depending on it. As a dependency, a
  // function written inline by the caller would start a load on every render.
  const reloadLatest = useEffectEvent(reload);

  useEffect(() => {
    if (!enabled) return;
    // Cleared on cleanup, so a load that ends late cannot set the outcome of a view that has moved
    // on.
    let isCurrent = true;
    async function refresh(): Promise<void> {
      // An agent that cannot start says so in the conversation, when a message is sent to it.
      const list = await reloadLatest().catch(() => null);
      // A failed reload does not undo readiness reached before. A failed first load still records
      // an outcome, which ends `isLoading`.
      if (isCurrent) setOutcome((former) => ({ id, isReady: list !== null || former?.isReady === true }));
    }
    const view = { conversationId: id, refresh };
    mountedViews.add(view);
    // Listening starts before the first load, so that frames arriving during it are not missed.
    const stopListening = followFrames(id, refresh);
    void refresh();
    return () => {
      isCurrent = false;
      mountedViews.delete(view);
      stopListening();
      setOutcome(undefined);
    };
  }, [id, enabled, port]);

  const setConfigOption = useCallback(
    (optionId: string, value: string) =>
      changeConfigOption({
        conversationId: id,
        optionId,
        value,
        port,
        prepare: prepareSetRuntime ?? prepareRuntime,
        // Reads the live state each time it is called, where `isRestarting` would be the value of
        // the last render.
        isBlocked: () => isRuntimeRestarting(id) || isBlockedByPort(port, id, optionId),
      }),
    [id, port, prepareRuntime, prepareSetRuntime],
  );
  const isConfigOptionBlocked = useCallback(
    (optionId: string) => isRestarting || isBlockedByPort(port, id, optionId),
    [id, port, isRestarting],
  );
  const selects = useMemo(
    () => ({
      mode: selectConfigOption(configOptions, 'mode'),
      model: selectConfigOption(configOptions, 'model'),
      thoughtLevel: selectThoughtLevel(configOptions, t),
    }),
    [configOptions, t],
  );

  // Loading ends as soon as options are in the store, even if another view fetched them, or once
  // this view's own load has settled.
  return {
    configOptions,
    isRuntimeReady: enabled && outcome?.id === id && outcome.isReady,
    isLoading: enabled && !configOptions && outcome?.id !== id,
    setStatus,
    pendingValues,
    ...selects,
    reload,
    setConfigOption,
    isConfigOptionBlocked,
  };
}

function followFrames(conversationId: string, refresh: () => Promise<void>): () => void {
  return ipcBridge.acpConversation.responseStream.on((frame) => {
    if (frame.conversation_id !== conversationId || !frame.data) return;
    if (frame.type === 'acp_config_option') {
      // The frame carries either the list itself or an object that holds it; anything else is
      // ignored.
      const list = Array.isArray(frame.data) ? frame.data : frame.data.config_options;
      if (Array.isArray(list)) observeConfigOptions(conversationId, list);
    }
    // Some options exist only once the session runs.
    if (frame.type === 'agent_status' && frame.data.status === 'session_active') void refresh();
  });
}

function isRuntimeRestarting(conversationId: string): boolean {
  return getRuntimeView(conversationId).state === 'restarting';
}

function isBlockedByPort(port: ConfigOptionsPort, conversationId: string, optionId: string): boolean {
  // Until the options are loaded the id stands in for the category, so a check for `mode` already
  // works for an option whose id is `mode`.
  const category = getConfigState(conversationId).configOptions?.find(({ id }) => id === optionId)?.category;
  return port.isConfigOptionBlocked?.(conversationId, optionId, category ?? optionId) ?? false;
}
