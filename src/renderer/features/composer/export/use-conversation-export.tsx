import { type KeyboardEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, toast } from '../../../base/kit/index.ts';
import { copyText } from '../../../base/platform/clipboard.ts';
import { copyAndTell } from '../../markdown/export-text.ts';
import { type PreparedExport, prepareExport, saveExport } from './export-file.ts';

export const EXPORT_ACTIONS = ['copy', 'save'] as const;
const SAVED_TOAST_SECONDS = 5;

export interface ExportState extends PreparedExport {
  step: 'menu' | 'filename';
  activeIndex: number;
  isLoading: boolean;
}

export type ExportFlow = ReturnType<typeof useConversationExport>;

/** `state` is absent while the flow is closed. `onLeaveForm` takes back the focus that the file name had. */
export function useConversationExport(conversationId: string, onLeaveForm: () => void) {
  const { t } = useTranslation();
  const [state, setState] = useState<ExportState>();
  const update = (change: Partial<ExportState>) => setState((current) => current && { ...current, ...change });

  function close(): void {
    if (state?.step === 'filename') onLeaveForm();
    setState(undefined);
  }

  function showMenu(): void {
    onLeaveForm();
    update({ step: 'menu', activeIndex: 0 });
  }

  async function attempt(what: string, failureKey: string, work: () => Promise<void>): Promise<void> {
    update({ isLoading: true });
    try {
      await work();
    } catch (error) {
      console.error(`[useConversationExport] Failed to ${what}:`, error);
      toast.error(t(failureKey));
    }
    update({ isLoading: false });
  }

  function open(): void {
    void attempt('open export flow', 'messages.export.prepareFailed', async () => {
      const prepared = await prepareExport(conversationId);
      if (prepared) setState({ ...prepared, step: 'menu', activeIndex: 0, isLoading: false });
      else toast.error(t('messages.export.unavailable'));
    });
  }

  function select(index: number): void {
    if (!state || state.isLoading) return;
    if (EXPORT_ACTIONS[index] === 'save') {
      update({ step: 'filename' });
      return;
    }
    void attempt('copy export', 'messages.export.copyFailed', async () => {
      await copyText(state.text);
      toast.success(t('messages.export.copySuccess'));
      close();
    });
  }

  function submitFilename(): void {
    if (!state || state.isLoading) return;
    void attempt('save export', 'messages.export.saveFailed', async () => {
      if (!state.directory) return toast.error(t('messages.export.unavailable'));
      toast.success(<SavedNote path={await saveExport(state)} />, { duration: SAVED_TOAST_SECONDS });
      close();
    });
  }

  /** True when the flow took the key. */
  function handleKeyDown(event: KeyboardEvent): boolean {
    if (!state) return false;
    const isMenu = state.step === 'menu';
    if (event.key === 'Escape') (isMenu ? close : showMenu)();
    else if (event.key === 'Enter' && !event.shiftKey) (isMenu ? select : submitFilename)(state.activeIndex);
    else if (isMenu && ['ArrowDown', 'ArrowUp'].includes(event.key)) update({ activeIndex: 1 - state.activeIndex });
    else return false;
    event.preventDefault();
    return true;
  }

  return { state, open, close, showMenu, update, select, submitFilename, handleKeyDown };
}

function SavedNote({ path }: { path: string }) {
  const { t } = useTranslation();
  return (
    <span style={{ overflowWrap: 'anywhere' }}>
      {t('messages.export.saveSuccess', { path })}{' '}
      <Button size="small" onClick={() => copyAndTell(path)}>
        {t('messages.copy')}
      </Button>
    </span>
  );
}
