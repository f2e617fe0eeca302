import { useTranslation } from 'react-i18next';
import type { RuntimeSelectOption } from '../../base/menus/select-option.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { useIsPreviewOpen } from '../../state/preview-tabs/store.ts';
import { StaticModelPill } from './parts/ModelPicker.tsx';
import { ProviderModelPicker } from './parts/ProviderModelPicker.tsx';
import { RuntimeSelector } from './RuntimeSelector.tsx';
import type { KestrixModelSelection } from './use-kestrix-model-selection.ts';

interface KestrixModelSelectorProps {
  selection?: KestrixModelSelection;
  disabled?: boolean;
  thoughtLevel?: RuntimeSelectOption | null;
  onSetThoughtLevel?(optionId: string, value: string): unknown;
}

const TEST_ID = 'kestrix-model-selector';
const STYLE = { display: 'contents' };
const COMPACT_STYLE = { ...STYLE, '--pill-width': '11em' };

export function KestrixModelSelector(props: KestrixModelSelectorProps) {
  const { selection, disabled, thoughtLevel, onSetThoughtLevel } = props;
  const { t } = useTranslation();
  const model = selection?.shownModel;
  const label = model || t('conversation.welcome.selectModel');
  const isCompact = [useIsPreviewOpen(), useIsMobile()].includes(true);
  return (
    <div style={isCompact ? COMPACT_STYLE : STYLE}>
      <RuntimeSelector
        modelLabel={label}
        thoughtLevel={thoughtLevel}
        disabled={disabled || !selection}
        thoughtDisabled={!onSetThoughtLevel}
        onSelect={(value) => thoughtLevel && onSetThoughtLevel?.(thoughtLevel.id, value)}
      >
        {disabled || !selection ? (
          <StaticModelPill
            testId={TEST_ID}
            label={label}
            tooltip={model || t('conversation.welcome.modelSwitchNotSupported')}
          />
        ) : (
          <ProviderModelPicker
            testId={TEST_ID}
            label={label}
            providers={selection.providers}
            current={selection.current_model}
            onSelect={selection.handleSelectModel}
          />
        )}
      </RuntimeSelector>
    </div>
  );
}
