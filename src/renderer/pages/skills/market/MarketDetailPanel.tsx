/*
 * Shows one market skill in a side panel and installs it. The panel first asks for the detail, and
 * its answer supplies the contents and the version that the installation needs. Detail, error and
 * installation progress live in one state object that is replaced as a whole, so a field not named
 * in an update is cleared. After a successful installation the skill list is reloaded and the
 * button leads to the person's own skills.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MarketErrorCode, MarketSkill, MarketSkillDetail } from '../../../../common/records/skill-market.ts';
import { Button, toast } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { reloadSkills } from '../../../state/skills/available-skills.ts';
import parts from '../parts/parts.module.css';
import { SidePanel } from '../parts/SidePanel.tsx';
import { MarketFailure } from './MarketFailure.tsx';
import styles from './market.module.css';
import { orFailure, SOURCE_LABELS } from './market-list.ts';

/**
 * An empty object means loading. A detail and an error can stand together after a failed
 * installation.
 */
interface PanelState {
  detail?: MarketSkillDetail;
  error?: MarketErrorCode;
  install?: 'running' | 'done';
}

/** Mounted anew for each item, so that no late answer can reach another. */
export function MarketDetailPanel({ item, onClose }: { item: MarketSkill; onClose(): void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const [{ detail, error, install }, setState] = useState<PanelState>({});

  async function load(): Promise<void> {
    // Also runs on a retry, where it clears the old error and brings the loading state back.
    setState({});
    const answer = await orFailure(ipcBridge.skillMarket.detail.invoke(item));
    setState(answer.ok ? { detail: answer.data } : { error: answer.error });
  }
  // The effect event lets the effect below keep an empty dependency list, though load is a new
  // function on each render.
  const loadAtFirst = useEffectEvent(load);
  useEffect(() => void loadAtFirst(), []);

  async function installShown(): Promise<void> {
    // Running and done both stop a further installation, and without a version there is nothing
    // definite to ask for.
    if (!detail?.version || install) return;
    // The version comes from the detail on screen, so the request names the one the person has
    // seen.
    const { source, slug, owner, version } = detail;
    setState({ detail, install: 'running' });
    const answer = await orFailure(ipcBridge.skillMarket.install.invoke({ source, slug, owner, version }), 'install');
    // A failure keeps the contents visible but disables the button through the error. The retry
    // beside the message loads the detail again, which clears the error; the person then presses
    // install once more.
    setState(answer.ok ? { detail, install: 'done' } : { detail, error: answer.error });
    if (!answer.ok) return;
    toast.success(t('settings.skillCenter.installedSuccess'));
    await reloadSkills();
  }

  const button =
    install === 'done' ? (
      <Button type="primary" onClick={() => void navigate('/skills')}>
        {t('settings.skillCenter.viewMine')}
      </Button>
    ) : (
      <Button
        type="primary"
        disabled={!detail || error !== undefined}
        // Shorter than that, the kit's mark would stay, unseen, in the button's name.
        loading={install === 'running' && { delay: 200 }}
        onClick={() => void installShown()}
      >
        {t('settings.skillCenter.install')}
      </Button>
    );
  // The loading state needs both detail and error to be absent, so it gives way to a failure
  // message.
  return (
    <SidePanel title={item.name} widthPx={800} isBusy={install === 'running'} buttons={button} onClose={onClose}>
      {error && <MarketFailure code={error} onRetry={load} />}
      {detail ? <Contents detail={detail} /> : !error && <LoadingState />}
    </SidePanel>
  );
}

/**
 * The summary takes its direction from its own text, while the file paths are held from left to
 * right in each language.
 */
function Contents({ detail: { source, version, summary, content, files } }: { detail: MarketSkillDetail }) {
  const { t, i18n } = useTranslation();
  return (
    <>
      <div className={parts.toolbar}>
        <Badge>{SOURCE_LABELS[source]}</Badge>
        <Badge>{version}</Badge>
        <Badge>{t('settings.skillCenter.fileCount', { count: files.length })}</Badge>
      </div>
      <p dir="auto">{summary}</p>
      <pre className={styles.content}>{content}</pre>
      <details className={styles.files}>
        <summary>{t('settings.skillCenter.files')}</summary>
        <ul className={parts.list} dir="ltr">
          {files.map(({ path, size }) => (
            <li key={path} className={parts.hint}>
              {path} · {formatNumber(size, i18n.language)} B
            </li>
          ))}
        </ul>
      </details>
    </>
  );
}
