import { ArrowUpLeft } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { TextFocusContext, useTextFocus } from '../../base/menus/text-focus.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useStore } from '../../base/react/store.ts';
import { generateId } from '../../base/values/id.ts';
import { clearFirstDrafts } from '../../features/media-composer/move-draft.ts';
import { toAssistantLocale } from '../../state/agents/assistant-identity.ts';
import { useAssistantDetail, useAssistantList } from '../../state/assistants/assistant-list.ts';
import { useEventBusListener } from '../../state/events/event-bus.ts';
import { hasMediaStudio } from '../../state/media/profiles.ts';
import { AssistantSelectorBar } from './bar/AssistantSelectorBar.tsx';
import { getRememberedAssistantId, pickAssistant, rememberAssistantId } from './choices/assistant-choice.ts';
import { getMediaKind } from './choices/media-kind.ts';
import { handChoicesStore, useGuidChoices } from './choices/use-guid-choices.ts';
import { applyRouteState, changeDraft, continuesDraft, draftStore, keepsDraft } from './composer/draft.ts';
import { GuidInputCard } from './composer/GuidInputCard.tsx';
import { bringBackChoices, offerDraftBack, SetAsideOffer } from './composer/set-aside.tsx';
import styles from './GuidPage.module.css';
import { getExamplePrompts } from './page/example-prompts.ts';
import { GuidQuickActions } from './page/GuidQuickActions.tsx';
import { SetupNotice } from './page/SetupNotice.tsx';
import { useRouteState } from './page/use-route-state.ts';
import { leavingDraftStore, startConversation } from './send/start-conversation.ts';
import { useSendOnceKnown } from './send/use-send-once-known.ts';

const GuidMediaComposer = lazyView(() => import('./composer/GuidMediaComposer.tsx'), 'GuidMediaComposer');

/** The home page: choose an assistant, write to it, and a conversation begins. */
export function GuidPage() {
  const { t, i18n } = useTranslation();
  const locale = toAssistantLocale(i18n.language);
  const { assistants, isLoading: isLoadingAssistants } = useAssistantList();
  const [askedId, setAskedId] = useState<string>();
  /** What another page has begun is work for an assistant that writes: a studio would make a picture of it. */
  const [isBegun, setBegun] = useState(false);
  const { commercial } = useAuth();
  const assistant = pickAssistant(assistants, askedId, getRememberedAssistantId(), {
    commercial,
    hasStudio: hasMediaStudio() && !isBegun,
    shownId: useStore(handChoicesStore, ({ assistantId }) => assistantId),
  });
  const { detail, isCurrent, load } = useAssistantDetail(assistant?.id, locale);
  const choices = useGuidChoices(assistant, detail);
  const mediaKind = getMediaKind(assistant);
  const isLoading = assistant ? !isCurrent || choices.isLoading : isLoadingAssistants;
  const isBusy = useStore(leavingDraftStore) !== undefined;
  const recipient = isLoading || isBusy ? 'loading' : assistant && !choices.managedRefusal ? 'known' : 'refused';
  const { isWaiting, requestSend, sendOnLeaving } = useSendOnceKnown({
    recipient,
    load,
    send: (draft) => assistant && void startConversation({ ...choices, assistantId: assistant.id, locale }, draft),
    async sendWithoutWriter(draft) {
      if (!assistant || choices.isLoading) throw new Error('Not all that was chosen for the message is known');
      await startConversation(
        { ...choices, ...choices.resolve(await load()), assistantId: assistant.id, locale },
        draft,
      );
    },
  });
  const text = useRef<HTMLTextAreaElement>(null);
  const focusText = useTextFocus(text);
  const [focusRequestKey, setFocusRequestKey] = useState(0);
  const focusEnd = () => setFocusRequestKey((key) => key + 1);
  useEventBusListener('sendbox.focus', (conversationId) => conversationId === undefined && focusEnd());

  useRouteState((state, isArrival) => {
    const draft = draftStore.get();
    const leaving = leavingDraftStore.get();
    // Whoever comes back while a message is on its way begins the next one.
    const isKept = !(leaving && continuesDraft(draft, leaving)) && keepsDraft(draft, state, isArrival);
    if (!isKept) {
      sendOnLeaving();
      offerDraftBack();
      handChoicesStore.set({});
      clearFirstDrafts();
    }
    const isForWriter = !isKept && Boolean(state.prefillPrompt || state.workspace);
    setBegun(isForWriter);
    if (isArrival && isKept) setAskedId(handChoicesStore.get().assistantId);
    if (state.selectedAssistantId || state.resetAssistant || isForWriter) setAskedId(state.selectedAssistantId);
    bringBackChoices();
    const next = applyRouteState(draft, state, isArrival);
    draftStore.set(isKept ? next : { ...next, startId: generateId() });
    focusEnd();
  });

  function selectAssistant(id: string): void {
    setAskedId(id);
    rememberAssistantId(id);
    focusText?.();
  }

  const examples = assistant ? getExamplePrompts(assistant, detail, locale, t) : [];
  function fillIn(prompt: string): void {
    const { input } = draftStore.get();
    if (input.trim() && !examples.includes(input)) offerDraftBack();
    changeDraft({ input: prompt });
    focusEnd();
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
              key={assistant.id}
              kind={mediaKind}
              assistantId={assistant.id}
              locale={locale}
              skills={choices.skills}
            />
          </LazyBoundary>
        ) : (
          <TextFocusContext value={focusText}>
            {commercial && setupNotice}
            <GuidInputCard
              text={text}
              choices={choices}
              focusRequestKey={focusRequestKey}
              isWaiting={isWaiting}
              hasAssistant={assistant !== undefined}
              onSend={recipient === 'refused' ? undefined : requestSend}
            />
            {!commercial && setupNotice}
          </TextFocusContext>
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
