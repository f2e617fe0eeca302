/*
 * Draws the settings page of the WebUI server: the steps, the two switches, the access address and
 * a lower part for signing in. The state lives in a store made once per mount by
 * createServerControls, and the switches call back into those controls and never set anything
 * here. Commercial accounts get the pairing panel, the others the login details, whose edits
 * return through changeStatus. The pairing panel's key is built from the server's state, so a
 * restart that changes it mounts a fresh panel.
 */
import { Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { Section, SettingRow } from '../../../base/forms/Section.tsx';
import { Alert, Switch } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { openExternalUrl } from '../../../base/platform/external-link.ts';
import { useStore } from '../../../base/react/store.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { copyAndTell } from '../../../features/markdown/export-text.ts';
import { useTalkToButler } from '../../../state/assistants/talk-to-butler.ts';
import { WebuiLoginInfo } from '../login-info/WebuiLoginInfo.tsx';
import { RemotePairingPanel } from '../pairing/RemotePairingPanel.tsx';
import styles from '../webui.module.css';
import { createServerControls, getAccessUrl } from './controls.ts';

/**
 * Translation keys in the order shown. They also serve as React keys, so each must be unique.
 */
const STEPS = ['settings.webui.enable', 'settings.webui.accessUrl', 'settings.webui.allowRemote'];

export function WebuiPanel() {
  const { t, i18n } = useTranslation();
  const { commercial } = useAuth();
  const talkToButler = useTalkToButler();
  // The function itself is passed, so React calls it for the first render only; calling it here
  // would build a new store on each render.
  const [controls] = useState(createServerControls);
  // What watch returns is the effect's cleanup, so the listeners go when the page does. The empty
  // list is right because the controls never change.
  useEffect(controls.watch, []);
  const state = useStore(controls.store);
  const { status, isEnabled, isRemoteOn, isBusy } = state;
  // Until the first answer from the host the state holds mere defaults, so loading holds back the
  // switches just as a running operation does.
  const isWaiting = isBusy || state.isLoading;

  return (
    <>
      <Section title="WebUI" description={t('settings.webui.description')}>
        <ol className={styles.steps}>
          {STEPS.map((key, index) => (
            <li key={key}>
              <span aria-hidden>{formatNumber(index + 1, i18n.language)}</span>
              {t(key)}
            </li>
          ))}
        </ol>
        <Alert className={styles.notice} type="info" title={t('settings.webui.featureRemoteDesc')} />
        <SettingRow label={t('settings.webui.enable')}>
          {(id) => (
            <>
              <span role="status" className={styles.state} data-running={!isBusy}>
                {isBusy ? t('settings.webui.starting') : status.running && `✓ ${t('settings.webui.running')}`}
              </span>
              <Switch id={id} checked={isEnabled} loading={isWaiting} onChange={controls.setEnabled} />
            </>
          )}
        </SettingRow>
        {isEnabled && <AccessUrlRow url={getAccessUrl(state)} />}
        <SettingRow label={t('settings.webui.allowRemote')} description={t('settings.webui.allowRemoteDesc')}>
          {(id) => (
            <>
              <button
                type="button"
                className={styles.link}
                onClick={() => talkToButler({ prompt: t('settings.talkToButler.prompt.setupRemote') })}
              >
                {t('settings.webui.letButlerSetup')}
              </button>
              <Switch id={id} checked={isRemoteOn} disabled={isWaiting} onChange={controls.setRemote} />
            </>
          )}
        </SettingRow>
      </Section>
      {commercial ? (
        // A code belongs to one server, and goes with it.
        <RemotePairingPanel
          key={[status.running, status.allowRemote, status.localUrl, status.networkUrl].join()}
          status={status}
        />
      ) : (
        <WebuiLoginInfo status={status} onChange={controls.changeStatus} />
      )}
    </>
  );
}

/**
 * Shown while the enable switch is on, which can be shortly before the server answers. The address
 * comes from getAccessUrl, and the same string is shown, opened and copied.
 */
function AccessUrlRow({ url }: { url: string }) {
  const { t } = useTranslation();
  // The rejection is caught here because the click handler's promise is awaited by nobody.
  const open = () => openExternalUrl(url).catch((error: unknown) => console.error('Failed to open the WebUI:', error));
  return (
    <SettingRow label={t('settings.webui.accessUrl')}>
      <button type="button" className={styles.link} onClick={open}>
        <code>{url}</code>
      </button>
      <IconButton icon={Copy} label={t('common.copy')} onClick={() => copyAndTell(url)} />
    </SettingRow>
  );
}
