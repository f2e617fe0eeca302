import { ArrowUpLeft } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useStore } from '../../base/react/store.ts';
import { eventBus } from '../../state/events/event-bus.ts';
import { AssistantSelectorBar } from './bar/AssistantSelectorBar.tsx';
import { rememberAssistantId } from './choices/assistant-choice.ts';
import { getMediaKind } from './choices/media-kind.ts';
import { useNewChat } from './choices/use-new-chat.ts';
import { GuidInputCard } from './composer/GuidInputCard.tsx';
import { SetAsideOffer } from './composer/SetAsideOffer.tsx';
import styles from './GuidPage.module.css';
import { changeChat, newChats, openChat, replaceText } from './new-chats.ts';
import { getExamplePrompts } from './page/example-prompts.ts';
import { GuidQuickActions } from './page/GuidQuickActions.tsx';
import { SetupNotice } from './page/SetupNotice.tsx';
import { useRouteState } from './page/use-route-state.ts';
import { sendChat, takeMessage } from './send/send-chat.ts';

const GuidMediaComposer = lazyView(() => import('./composer/GuidMediaComposer.tsx'), 'GuidMediaComposer');

/** The home page: choose an assistant, write to it, and a conversation begins. */
export function GuidPage() {
  const { t } = useTranslation();
  const { commercial } = useAuth();
  const chat = useStore(newChats, ({ shown }) => shown);
  const { recipient, assistants, assistant, detail, choices, locale } = useNewChat(chat);
  const mediaKind = getMediaKind(assistant);
  useRouteState(openChat);

  function send(): void {
    const message = takeMessage(assistant?.id, recipient === 'loading');
    if (!message || message.isWaiting || !assistant) return;
    void sendChat(chat, message, { ...choices, assistantId: assistant.id, locale });
  }

  function selectAssistant(id: string): void {
    changeChat(chat.id, () => ({ askedId: id }));
    rememberAssistantId(id);
  }

  const examples = assistant ? getExamplePrompts(assistant, detail, locale, t) : [];
  function fillIn(prompt: string): void {
    replaceText(prompt, examples);
    eventBus.emit('sendbox.focus');
  }

  const setupNotice = <SetupNotice assistant={assistant} choices={choices} />;
  return (
    <div className={styles.page}>
      <div className={styles.column}>
        <h1 className={styles.title}>{t('conversation.welcome.title')}</h1>
        <AssistantSelectorBar
          assistants={assistants}
          selectedAssistantId={assistant?.id}
          localeKey={locale}
          onSelectAssistant={selectAssistant}
        />
        {assistant && mediaKind ? (
          <LazyBoundary fallback={<div className={styles.composerPlace} />}>
            <GuidMediaComposer
              key={`${chat.id} ${assistant.id}`}
              chat={chat}
              kind={mediaKind}
              assistantId={assistant.id}
              locale={locale}
              skills={choices.skills}
            />
          </LazyBoundary>
        ) : (
          <>
            {commercial && setupNotice}
            <GuidInputCard
              chat={chat}
              choices={choices}
              hasAssistant={assistant !== undefined}
              onSend={recipient === 'refused' ? undefined : send}
            />
            {!commercial && setupNotice}
          </>
        )}
        <SetAsideOffer />
        {assistant && (
          <section className={styles.examples}>
            <h2>{t('guid.promptExamplesHint')}</h2>
            {examples.map((prompt) => (
              <button key={prompt} type="button" className={styles.example} onClick={() => fillIn(prompt)}>
                <span>{prompt}</span>
                <ArrowUpLeft aria-hidden />
              </button>
            ))}
          </section>
        )}
        <GuidQuickActions />
      </div>
    </div>
  );
}
