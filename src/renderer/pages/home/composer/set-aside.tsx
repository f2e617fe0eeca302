import { Info, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { fieldsOf, itemsOf } from '../../../../common/values.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import { Button, notice } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { globalNavigate, HOME_PATH, isOpen } from '../../../base/navigation/navigation.ts';
import { createWrittenStore } from '../../../base/platform/written-store.ts';
import { useStore } from '../../../base/react/store.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { getFirstDrafts, hasFirstReferences, setFirstDrafts } from '../../../features/media-composer/move-draft.ts';
import { type GuidHandChoices, handChoicesStore, readLeftChoices } from '../choices/use-guid-choices.ts';
import styles from '../page/SetupNotice.module.css';
import { continuesDraft, draftStore, type GuidDraft, hasOwnWords, readLeftDraft } from './draft.ts';

const KEY = 'draft-set-aside';
const NOTICE_SECONDS = 20;
const MAX_SET_ASIDE = 10;

interface SetAside {
  draft: GuidDraft;
  choices: GuidHandChoices;
  /** For a picture and a video. */
  firstDrafts: readonly unknown[];
}

/** The latest last. It outlives the window, as the draft on the page does. */
const asideStore = createWrittenStore<readonly SetAside[]>('orvel.home-set-aside', (left) =>
  itemsOf(left).map((item) => {
    const { draft, choices, firstDrafts } = fieldsOf(item);
    return { draft: readLeftDraft(draft), choices: readLeftChoices(choices), firstDrafts: itemsOf(firstDrafts) };
  }),
);
onSignOut(
  () => {
    notice.close(KEY);
    asideStore.set([]);
  },
  () => asideStore.get().length > 0,
);

/** For words that have found their way after all. */
export function withdrawOffer(sent: GuidDraft): void {
  notice.close(KEY);
  asideStore.update((all) => all.filter(({ draft }) => !continuesDraft(draft, sent)));
}

/** Call it before something else takes the place of the draft, or hides it. The person's own words can then be had back. */
export function offerDraftBack(): void {
  const current = readCurrent();
  if (!current) return;
  const others = asideStore.get().filter(({ draft }) => !continuesDraft(current.draft, draft));
  asideStore.set([...others, current].slice(-MAX_SET_ASIDE));
  // The page itself offers it for as long as it takes.
  if (isOpen(HOME_PATH)) return;
  const actions = <Button onClick={() => bringBack(current)}>{i18n.t('guid.bringDraftBack')}</Button>;
  notice.info({ key: KEY, title: i18n.t('guid.draftSetAside'), actions, duration: NOTICE_SECONDS });
}

function readCurrent(): SetAside | undefined {
  const draft = draftStore.get();
  if (!hasOwnWords(draft) && !hasFirstReferences()) return undefined;
  return { draft, choices: handChoicesStore.get(), firstDrafts: getFirstDrafts() };
}

function forget(aside: SetAside): void {
  asideStore.update((all) => all.filter((each) => each !== aside));
}

let returningChoices: GuidHandChoices | undefined;

/** Call it once the page turns to the assistant that they are for: they would not outlast another one. */
export function bringBackChoices(): void {
  if (returningChoices) handChoicesStore.set(returningChoices);
  returningChoices = undefined;
}

function bringBack(aside: SetAside): void {
  notice.close(KEY);
  forget(aside);
  const current = readCurrent();
  // It comes back after all others.
  if (current && current.draft !== aside.draft) asideStore.update((all) => [current, ...all]);
  setFirstDrafts(aside.firstDrafts);
  returningChoices = aside.choices;
  draftStore.set(aside.draft);
  const state = { preservePrefillDraft: true, selectedAssistantId: aside.choices.assistantId };
  globalNavigate(HOME_PATH, { state });
}

export function SetAsideOffer() {
  const { t } = useTranslation();
  const latest = useStore(asideStore, (all) => all.at(-1));
  if (!latest) return null;
  return (
    <div className={styles.notice} role="status">
      <Info className={styles.hint} aria-hidden />
      <div className={styles.text}>
        <p>{t('guid.draftSetAside')}</p>
        <EllipsisText className={styles.excerpt}>{latest.draft.input}</EllipsisText>
      </div>
      <Button onClick={() => bringBack(latest)}>{t('guid.bringDraftBack')}</Button>
      <IconButton icon={Trash2} label={t('common.delete')} onClick={() => forget(latest)} />
    </div>
  );
}
