import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { McpServer } from '../../../../common/records/mcp.ts';
import { errorMessage } from '../../../../common/values.ts';
import { Alert, Button } from '../../../base/kit/index.ts';
import { copyText } from '../../../base/platform/clipboard.ts';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { type McpServerDraft, toConfigurationText } from '../../../state/mcp/records.ts';
import { CodeEditor } from '../../code-editor/CodeEditor.tsx';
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
  /** Answers the servers that were saved, and reports its own failure. */
  onSubmit(drafts: McpServerDraft[]): Promise<McpServer[]>;
  onClosed(): void;
}

/** Open for as long as it is mounted. */
export function McpJsonImportModal({ server, onSubmit, onClosed }: Props) {
  const { t } = useTranslation();
  const [phase, setPhase] = useState<'open' | 'submitting' | 'closing'>('open');
  const [text, setText] = useState(() => (server ? getEditableText(server) : ''));
  const [error, setError] = useState<string>();

  function type(typed: string): void {
    setText(typed);
    setError(findSyntaxError(typed));
  }

  async function confirm(): Promise<void> {
    if (phase !== 'open') return;
    const drafts = readServerDrafts(text, server);
    if ('errorKey' in drafts) return setError(t(drafts.errorKey, { name: server?.name }));
    setPhase('submitting');
    // What the backend refuses stays here to be mended.
    setPhase((await onSubmit(drafts)).length > 0 ? 'closing' : 'open');
  }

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
      onCancel={() => setPhase('closing')}
      afterClose={onClosed}
    >
      <div className={styles.body}>
        <p className={styles.muted}>{t('settings.mcpImportPlaceholder')}</p>
        <div className={styles.editor} data-invalid={error !== undefined}>
          <CodeEditor language="json" value={text} onChange={type} placeholder={EXAMPLE} />
          {text !== '' && <CopyButton text={text} />}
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
    <div className={styles.copy}>
      <Button size="small" onClick={() => void copy()}>
        {t(noteKey ?? 'common.copy')}
      </Button>
    </div>
  );
}

function findSyntaxError(text: string): string | undefined {
  try {
    if (text.trim() !== '') JSON.parse(text);
    return undefined;
  } catch (error) {
    return errorMessage(error);
  }
}
