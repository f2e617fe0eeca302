import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Input } from '../../../base/kit/index.ts';
import { SlashCommandMenu } from '../SlashCommandMenu.tsx';
import styles from './ExportMenu.module.css';
import { buildExportPath } from './export-text.ts';
import { EXPORT_ACTIONS, type ExportFlow, type ExportState } from './use-conversation-export.tsx';

export function ExportMenu({ flow, state }: { flow: ExportFlow; state: ExportState }) {
  const { t } = useTranslation();
  const fieldId = useId();

  if (state.step === 'menu') {
    return (
      <SlashCommandMenu
        title={t('messages.export.menuTitle')}
        hint={t('messages.export.menuHint')}
        items={EXPORT_ACTIONS.map((key) => ({
          key,
          label: t(`messages.export.${key}Label`),
          description: t(`messages.export.${key}Description`),
        }))}
        activeIndex={state.activeIndex}
        onHoverItem={(activeIndex) => flow.update({ activeIndex })}
        onSelectItem={flow.select}
      />
    );
  }

  return (
    <div className={styles.form}>
      <label htmlFor={fieldId}>{t('messages.export.fileNameLabel')}</label>
      <Input
        id={fieldId}
        autoFocus
        dir="ltr"
        value={state.filename}
        placeholder={t('messages.export.fileNamePlaceholder')}
        readOnly={state.isLoading}
        onChange={(event) => flow.update({ filename: event.target.value })}
        onKeyDown={flow.handleKeyDown}
      />
      <p className={styles.path}>
        {t('messages.export.pathLabel')}: <bdi dir="ltr">{buildExportPath(state.directory, state.filename)}</bdi>
      </p>
      <div className={styles.buttons}>
        <Button type="text" onClick={flow.close}>
          {t('common.cancel')}
        </Button>
        <Button onClick={flow.showMenu}>{t('common.goBack')}</Button>
        <Button type="primary" loading={state.isLoading} onClick={flow.submitFilename}>
          {t('common.save')}
        </Button>
      </div>
    </div>
  );
}
