/*
 * Lets the user add MCP servers, or edit one, as JSON text. Each change is checked for syntax at
 * once; confirming turns the text into drafts, checks the names of new servers and passes the
 * drafts to onSubmit. The phase goes from open through submitting to closing, or back to open with
 * the text kept when nothing was saved. For a stored server with masked secrets, the desktop app
 * can fetch the full configuration into the editor.
 */
import { Eye } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { McpServer } from '../../../../common/records/mcp.ts';
import { SECRET_MASK } from '../../../../common/secret-mask.ts';
import { errorMessage } from '../../../../common/values.ts';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { confirmLoss, useHeldPage } from '../../../base/forms/unsaved.ts';
import { Alert, Button } from '../../../base/kit/index.ts';
import { copyText } from '../../../base/platform/clipboard.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { type McpServerDraft, toConfigurationText } from '../../../state/mcp/records.ts';
import { CodeEditor } from '../../code-editor/CodeEditor.tsx';
import { isNameTaken } from './detected-servers.ts';
import styles from './import.module.css';
import { getEditableText, readServerDrafts } from './parse-json.ts';

const COPY_NOTE_MS = 2_000;
const EXAMPLE = toConfigurationText('weather', {
  command: 'uv',
  args: ['--directory', '/path/to/weather', 'run', 'weather.py'],
  description: 'Weather information server',
});

interface Props {
  /** The one that is edited. */
  server?: McpServer;
  /**
   * Compared with the drafts when servers are added, not when one is edited.
   */
  existingServerNames: readonly string[];
  /** Answers the servers that were saved, and reports its own failure. */
  onSubmit(drafts: McpServerDraft[]): Promise<McpServer[]>;
  /**
   * Called once the modal has closed, for the parent to unmount it.
   */
  onClosed(): void;
}

/** Open for as long as it is mounted. */
export function McpJsonImportModal({ server, existingServerNames, onSubmit, onClosed }: Props) {
  const { t } = useTranslation();
  const [phase, setPhase] = useState<'open' | 'submitting' | 'closing'>('open');
  // Computed at each drawing and compared with the text, to tell whether the editor still shows
  // what was stored.
  const storedText = server ? getEditableText(server) : '';
  const [text, setText] = useState(storedText);
  // Set by typing alone. Revealing replaces the text without setting it, and so doesn't make the
  // dialog ask about unsaved changes.
  const [hasTyped, setTyped] = useState(false);
  const [isRevealed, setRevealed] = useState(false);
  // Not after an edit, which the revealed text would replace.
  const canReveal = server && isDesktopApp() && text === storedText && text.includes(SECRET_MASK);
  const [error, setError] = useState<string>();
  const hasLoss = hasTyped && text.trim() !== '';
  // A dialog that is closing holds nothing back, whether its text was saved or given up.
  useHeldPage(() => phase !== 'closing' && hasLoss);

  function type(typed: string): void {
    setTyped(true);
    setText(typed);
    setError(findSyntaxError(typed));
  }

  async function reveal({ id }: McpServer): Promise<void> {
    const revealed = await ipcBridge.mcpService.revealConfiguration.invoke({ id });
    // Compared when the answer arrives, not when it was asked for: what was typed in the meantime
    // stays.
    setText((shown) => (shown === storedText ? revealed : shown));
    setRevealed(true);
  }

  async function confirm(): Promise<void> {
    // A second confirmation during a submission is ignored, so the drafts aren't sent twice.
    if (phase !== 'open') return;
    const drafts = readServerDrafts(text, server);
    // The parser answers either a list of drafts or an object with an error key. When it names the
    // server at fault, that name is put before the reason.
    if ('errorKey' in drafts) {
      const reason = t(drafts.errorKey, { name: server?.name });
      return setError(drafts.server ? `${drafts.server}: ${reason}` : reason);
    }
    // Skipped for an edit, where the server's own name is among the existing ones and would count
    // as a conflict.
    const taken = !server && drafts.find((draft) => isNameTaken(draft, existingServerNames));
    if (taken) return setError(`${taken.name}: ${t('settings.skillCenter.errors.conflict')}`);
    setPhase('submitting');
    // What the backend refuses stays here to be mended.
    setPhase((await onSubmit(drafts)).length > 0 ? 'closing' : 'open');
  }

  // A click on the mask doesn't close the dialog, and cancelling asks first if typed text would be
  // lost. Blank text has no syntax error, so the confirm button is disabled for it by a test of
  // its own.
  return (
    <KestModal
      visible={phase !== 'closing'}
      variant="standard"
      style={{ width: 600 }}
      header={t(server ? 'settings.mcpEditServer' : 'settings.mcpImportFromJSON')}
      mask={{ closable: false }}
      okButtonProps={{ disabled: error !== undefined || text.trim() === '' }}
      confirmLoading={phase === 'submitting'}
      onOk={() => void confirm()}
      onCancel={() => confirmLoss(hasLoss, () => setPhase('closing'))}
      afterClose={onClosed}
    >
      <div className={styles.body}>
        <p className={styles.muted}>{t('settings.mcpImportPlaceholder')}</p>
        <div className={styles.editor} data-invalid={error !== undefined}>
          {/* A new editor, which does not take the longer text for an agent's writing. */}
          <CodeEditor key={String(isRevealed)} language="json" value={text} onChange={type} placeholder={EXAMPLE} />
          <div className={styles.corner}>
            {canReveal && (
              <Button
                size="small"
                icon={<Eye size={14} />}
                onClick={() => reveal(server).catch(toastFailure('common.failed'))}
              >
                {t('common.show')}
              </Button>
            )}
            {text !== '' && <CopyButton text={text} />}
          </div>
        </div>
        {error !== undefined && <Alert type="error" title={<bdi>{error}</bdi>} />}
        <aside className={styles.tips}>
          <h3>{t('settings.mcpImportTips')}</h3>
          <ul>
            {[1, 2, 3].map((number) => (
              <li key={number}>{t(`settings.mcpImportTip${number}`)}</li>
            ))}
          </ul>
        </aside>
      </div>
    </KestModal>
  );
}

function CopyButton({ text }: { text: string }) {
  const { t } = useTranslation();
  // Holds the translation key of the note that replaces the button's label. A second copy with the
  // same result within the two seconds leaves the state as it is, so the timer runs on from the
  // first.
  const [noteKey, setNoteKey] = useState<string>();
  useEffect(() => {
    if (!noteKey) return;
    const timer = setTimeout(() => setNoteKey(undefined), COPY_NOTE_MS);
    return () => clearTimeout(timer);
  }, [noteKey]);

  async function copy(): Promise<void> {
    try {
      await copyText(text);
      setNoteKey('common.copySuccess');
    } catch (error) {
      console.error('Failed to copy:', error);
      setNoteKey('common.copyFailed');
    }
  }

  return (
    <Button size="small" onClick={() => void copy()}>
      {t(noteKey ?? 'common.copy')}
    </Button>
  );
}

/**
 * Answers the parser's own message, or undefined for valid text. Blank text counts as valid here,
 * although JSON.parse would throw on it.
 */
function findSyntaxError(text: string): string | undefined {
  try {
    if (text.trim() !== '') JSON.parse(text);
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}
