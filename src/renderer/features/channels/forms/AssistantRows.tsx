import { ChevronDown } from 'lucide-react';
import { type ComponentProps, Fragment } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button } from '../../../base/kit/index.ts';
import { MenuHeading, MenuItem, MenuNote } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { isKestrixAssistant, toAssistantDisplayInfo } from '../../../state/agents/assistant-identity.ts';
import styles from '../channels.module.css';
import { type LivePlatform, PLATFORM_TEXTS } from '../platforms.ts';
import { useChannelSettings } from './settings.ts';

export function AssistantRows({ platform }: { platform: LivePlatform }) {
  const { t, i18n } = useTranslation();
  const settings = useChannelSettings(platform);
  const { assistant, providers } = settings;
  const texts = PLATFORM_TEXTS[platform];
  const nameOf = (named: Assistant) => toAssistantDisplayInfo(named, i18n.language).name;
  const assistantLabel = t('settings.assistant.name');
  const modelLabel = t('settings.assistant.defaultModel');
  const assistantHint = (
    <>
      {t(texts.assistantHint)}
      {settings.hasBrokenSavedAssistant && (
        <span className={styles.warning}>{t('conversation.agentError.codes.TEAM_ASSISTANT_NOT_FOUND.title')}</span>
      )}
    </>
  );

  const modelHint = (
    <>
      {t(texts.modelHint)}
      {isKestrixAssistant(assistant) && settings.brokenModel && (
        <span className={styles.warning}>{t('conversation.welcome.modelGone', { model: settings.brokenModel })}</span>
      )}
    </>
  );

  return (
    <>
      <SettingRow label={assistantLabel} description={assistantHint}>
        <Chooser label={assistantLabel} text={assistant ? nameOf(assistant) : assistantLabel}>
          {(closing) =>
            settings.assistants.map((offered) => (
              <MenuItem
                key={offered.id}
                isChecked={offered === assistant}
                onClick={closing(() => settings.selectAssistant(offered))}
              >
                {nameOf(offered)}
              </MenuItem>
            ))
          }
        </Chooser>
      </SettingRow>
      <SettingRow label={modelLabel} description={modelHint}>
        {isKestrixAssistant(assistant) ? (
          <Chooser label={modelLabel} text={settings.model ?? t('conversation.welcome.selectModel')}>
            {(closing) =>
              providers.length === 0 ? (
                <MenuNote>{t('settings.noAvailableModels')}</MenuNote>
              ) : (
                providers.map((provider) => (
                  <Fragment key={provider.id}>
                    <MenuHeading>{provider.name}</MenuHeading>
                    {settings.getAvailableModels(provider).map((model) => (
                      <MenuItem key={model} onClick={closing(() => settings.handleSelectModel(provider, model))}>
                        {model}
                      </MenuItem>
                    ))}
                  </Fragment>
                ))
              )
            }
          </Chooser>
        ) : (
          <span className={styles.quiet}>{t('settings.assistant.autoFollowCliModel')}</span>
        )}
      </SettingRow>
    </>
  );
}

function Chooser({ text, ...popup }: { text: string } & Pick<ComponentProps<typeof Popup>, 'label' | 'children'>) {
  return (
    <Popup
      {...popup}
      side="bottom"
      align="end"
      renderTrigger={(trigger) => (
        <Button {...trigger} className={styles.chooser} icon={<ChevronDown size={14} />} iconPlacement="end">
          {text}
        </Button>
      )}
    />
  );
}
