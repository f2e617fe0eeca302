import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChannelPluginStatus } from '../../../../common/records/channel.ts';
import { Status } from '../../../base/forms/Status.tsx';
import { toast } from '../../../base/kit/index.ts';
import { ChannelLogo } from '../ChannelLogo.tsx';
import { AssistantRows } from '../forms/AssistantRows.tsx';
import { ConnectionBox } from '../forms/ConnectionBox.tsx';
import { CredentialFields } from '../forms/CredentialFields.tsx';
import { type TypedCredentials, unsavedCredentials } from '../forms/credentials.ts';
import { AuthorizedUsersSection, PendingPairingsSection } from '../forms/PairingSections.tsx';
import { useChannelPairings } from '../forms/pairings.ts';
import { useChannelFault } from '../forms/settings.ts';
import { WeixinLogin } from '../forms/WeixinLogin.tsx';
import { type LivePlatform, PLATFORM_TEXTS } from '../platforms.ts';
import { ChannelCard } from './ChannelCard.tsx';
import type { ChannelActions } from './statuses.ts';

interface BuiltinCardProps {
  platform: LivePlatform;
  status?: ChannelPluginStatus;
  actions: ChannelActions;
}

export function BuiltinCard(props: BuiltinCardProps) {
  const { platform, status, actions } = props;
  const { t } = useTranslation();
  const [typed, setTyped] = useState(() => unsavedCredentials.get(platform) ?? {});
  const texts = PLATFORM_TEXTS[platform];

  function note(values: TypedCredentials): void {
    setTyped(values);
    if (Object.values(values).some((value) => value?.trim())) unsavedCredentials.set(platform, values);
    else unsavedCredentials.forget(platform);
  }

  async function toggleBuiltinChannel(isOn: boolean): Promise<void> {
    if (!isOn) return void (await actions.disable(platform, texts.disabled));
    // Where one token is all that it takes, the switch may use one that was typed but not tested.
    const token = platform === 'telegram' || platform === 'discord' ? typed.token?.trim() : undefined;
    if (!token && !status?.hasToken) return toast.warning(t(texts.missingCredentials));
    const isDone = await actions.enable(platform, token ? { credentials: { token } } : {}, texts.enabled);
    if (isDone && token) unsavedCredentials.forget(platform);
  }

  return (
    <ChannelCard
      title={t(`settings.channels.${platform}Title`)}
      logo={<ChannelLogo id={platform} />}
      status={status}
      // The switch uses what was typed, so it must be in sight.
      isOpenAtFirst={Object.keys(typed).length > 0}
      note={status?.connected && <FaultNote platform={platform} hasWarning={status.error !== undefined} />}
      onToggleEnabled={toggleBuiltinChannel}
    >
      <ChannelForm {...props} typed={typed} onType={note} />
    </ChannelCard>
  );
}

/** That the bot is connected says nothing of the assistant behind it, nor of what the platform lets it do. */
function FaultNote({ platform, hasWarning }: { platform: LivePlatform; hasWarning: boolean }) {
  const { t } = useTranslation();
  const fault = useChannelFault(platform) ?? (hasWarning && t('conversation.agentError.notRetryable'));
  return fault && <Status tone="warning">{fault}</Status>;
}

function ChannelForm(props: BuiltinCardProps & { typed: TypedCredentials; onType(typed: TypedCredentials): void }) {
  const { platform, status, actions, onType } = props;
  const pairings = useChannelPairings(platform);
  const hasUsers = pairings.users.length > 0;
  const dropTyped = useEffectEvent(() => onType({}));
  // From then on the bot keeps its credentials: others would hand its users over to another one.
  useEffect(() => {
    if (hasUsers) dropTyped();
  }, [hasUsers]);
  const expectsRequests = platform === 'weixin' ? status?.connected : status?.enabled && !hasUsers;
  // The bot goes on sending people here when somebody has been let in.
  const showsPending = expectsRequests || pairings.pending.length > 0;

  return (
    <>
      <div>
        {platform === 'weixin' ? (
          <WeixinLogin status={status} actions={actions} />
        ) : (
          <CredentialFields {...props} platform={platform} isLocked={hasUsers} />
        )}
        <AssistantRows platform={platform} />
      </div>
      {status?.enabled && <ConnectionBox platform={platform} status={status} hasUsers={hasUsers} />}
      {showsPending && <PendingPairingsSection pairings={pairings} />}
      {hasUsers && <AuthorizedUsersSection pairings={pairings} />}
    </>
  );
}
