/*
 * Opens the overlay of the animal and that of its bubble, and ties them to page calls, backend
 * activity and settings. Events go through `handle` into the state machine, whose answer is sent
 * to the page and sets the next timer. Open requests, the menu and the settings meet in
 * `refreshBubble`, which picks the one thing that the bubble shows. The closures share `bounds`,
 * `displays`, `isHidden` and `menuTimer`, so these are updated before anything that reads them is
 * called. One disposable stack owns the windows, the timers and the listening.
 */
import type { PetCalls, PetState } from '../../../common/pet.ts';
import type { Desktop } from '../../../runtime/index.ts';
import type { BackendEar } from '../../backend/events/events.ts';
import { switchLanguage } from '../../base/language/translator.ts';
import { logFailure } from '../../base/log/failures.ts';
import { type OpenRequest, watchActivity } from './activity.ts';
import { BUBBLE_WIDTH, startBubble } from './bubble.ts';
import { type MenuActions, offerMenu, offerRequest } from './contents.ts';
import { boundsAround, findHitArea, findHomeBounds, middleOf, type Point, placeBubble } from './geometry.ts';
import { linkPage } from './page-link.ts';
import { type PetEvent, PetStateMachine } from './state-machine.ts';

/** A click elsewhere never reaches the pet, so a menu that nobody uses closes by itself. */
const MENU_PATIENCE_MS = 10_000;

export interface PetOptions extends Pick<MenuActions, 'setSize' | 'setDnd'> {
  readSettings(): { size: number; dnd: boolean; confirmEnabled: boolean };
  /** Where its middle was left; nothing while it is at home. */
  readPlace(): Point | undefined;
  savePlace(middle: Point | undefined): Promise<unknown>;
  ear: BackendEar;
  readLanguage(): Promise<string>;
  openChat(conversationId: string): void;
}

export type LivePet = Awaited<ReturnType<typeof startPetWindow>>;

/** The animal and its bubble. Both windows are opened once, since a window shows its frame while it opens. */
export async function startPetWindow(desktop: Desktop, options: PetOptions) {
  // If a later step throws, leaving the function undoes what was deferred so far, so a failed
  // start leaves no window open.
  await using starting = new AsyncDisposableStack();
  const failed = logFailure('[Pet] Action failed:');
  let displays = await desktop.getDisplays();
  const { size } = options.readSettings();
  const place = options.readPlace();
  let bounds = place ? boundsAround(displays, place, size) : findHomeBounds(displays, size);

  const overlay = await desktop.createOverlay('Desktop pet', bounds);
  starting.defer(overlay.window.close);
  const bubbleOverlay = await desktop.createOverlay('Desktop pet bubble', {
    width: BUBBLE_WIDTH,
    height: BUBBLE_WIDTH,
  });
  starting.defer(bubbleOverlay.window.close);
  // The callback reads `displays` and `bounds` when it is called, so the bubble is placed by their
  // current values.
  const bubble = await startBubble(bubbleOverlay, (size) => placeBubble(displays, bounds, size));

  const page = linkPage(overlay, 'animal');
  const machine = new PetStateMachine(() => performance.now());
  let shownState: PetState | undefined;
  let outline: PetCalls['pet:outline'] | undefined;
  let requests: OpenRequest[] = [];
  let shownRequest: string | undefined;
  let isHidden = false;
  let stateTimer: NodeJS.Timeout | undefined;
  /** Runs while the menu is open. */
  let menuTimer: NodeJS.Timeout | undefined;
  // The pointer's offset from the window's top left corner, taken when a drag starts.
  let grip: { x: number; y: number } | undefined;

  // Called without an event when a state has run out: the machine is then only read again, which
  // does not count as activity.
  function handle(event?: PetEvent): void {
    if (event) machine.handle(event);
    const { state, holdsForMs } = machine.read();
    if (state !== shownState) page.send('pet:state', state);
    shownState = state;
    // Each reading replaces the timer of the one before. A state without `holdsForMs` stays until
    // the next event.
    clearTimeout(stateTimer);
    if (holdsForMs !== undefined) stateTimer = setTimeout(() => handle(), holdsForMs);
  }

  // An open menu goes before a request, and without either the bubble is hidden. Hiding the pet,
  // do-not-disturb or switched-off confirmations hold requests back, but they stay in `requests`
  // for a later refresh.
  async function refreshBubble(): Promise<void> {
    const language = await options.readLanguage();
    const t = await switchLanguage(language);
    const direction = language.startsWith('fa') ? 'rtl' : 'ltr';
    const settings = options.readSettings();
    const request = !menuTimer && !isHidden && settings.confirmEnabled && !settings.dnd ? requests[0] : undefined;
    const key = request && `${request.conversationId} ${request.confirmation.id}`;
    // The request on show is not drawn again. An open menu clears `shownRequest`, so the same
    // request does return once the menu closes.
    if (key && key === shownRequest) return;
    shownRequest = key;
    if (request) bubble.show(offerRequest(request, options.openChat, t), direction);
    else if (!menuTimer) await bubble.hide();
    else {
      const menu = offerMenu(settings, menuActions, t);
      const choices = menu.choices.map(({ run, ...choice }) => ({
        ...choice,
        // The menu is closed before the choice runs, so what the choice does to the bubble is not
        // covered by the menu.
        run: () => setMenuOpen(false).then(run),
      }));
      bubble.show({ ...menu, choices }, direction);
    }
  }

  // `menuTimer` is also the mark that the menu is open, so it has to be set or cleared before
  // `refreshBubble` reads it.
  function setMenuOpen(isOpen: boolean): Promise<void> {
    clearTimeout(menuTimer);
    menuTimer = isOpen ? setTimeout(() => setMenuOpen(false).catch(failed), MENU_PATIENCE_MS) : undefined;
    return refreshBubble();
  }

  function applyOutline(): void {
    if (!outline) return;
    // The outline comes in units of its own size. With a size of 100 in a window 280 wide the
    // scale is 2.8, and the run [10, 5, 20] becomes x 28, y 14, width 56 and height 2.8.
    const scale = bounds.width / outline.size;
    const rows = outline.runs.map(([x, y, length]) => ({
      x: x * scale,
      y: y * scale,
      width: length * scale,
      height: scale,
    }));
    overlay.setShape(rows, findHitArea(bounds.width));
  }

  async function move(next: typeof bounds): Promise<void> {
    // Compared before `bounds` is replaced. A drag keeps the width, so it does not have to compute
    // the shape again.
    const isResized = next.width !== bounds.width;
    bounds = next;
    if (isResized) applyOutline();
    await Promise.all([overlay.setBounds(bounds), bubble.follow()]);
  }

  // `isHidden` changes first because `refreshBubble` reads it to decide whether a request may
  // show.
  async function setHidden(next: boolean): Promise<void> {
    isHidden = next;
    await Promise.all([next ? overlay.hide() : overlay.show(), refreshBubble()]);
  }

  const menuActions: MenuActions = {
    ...options,
    pat: () => handle({ type: 'pat' }),
    hide: () => setHidden(true),
    // Keeps the current size, and forgets the saved place so that the next start is at home too.
    async resetPosition() {
      displays = await desktop.getDisplays();
      await move(findHomeBounds(displays, bounds.width));
      await options.savePlace(undefined);
    },
  };

  page.handle('pet:outline', async (next) => {
    // The first outline brings the window up, already in its shape. Later ones only change the
    // shape.
    const isFirst = !outline;
    outline = next;
    applyOutline();
    if (isFirst && !isHidden) await overlay.show();
  });
  page.handle('pet:context-menu', () => setMenuOpen(!menuTimer));
  page.handle('pet:click', () => (menuTimer ? setMenuOpen(false) : menuActions.pat()));
  // With the pet at 500, 400 and the pointer at 510, 420 the grip is 10, 20. A pointer at 610, 430
  // then moves the pet to 600, 410. The end saves the middle, not the corner, which still fits
  // after a change of size.
  page.handle('pet:drag', async (phase) => {
    if (phase === 'end') return options.savePlace(middleOf(bounds));
    const pointer = await overlay.getPointer();
    if (pointer && phase === 'start') grip = { x: pointer.x - bounds.x, y: pointer.y - bounds.y };
    else if (pointer && grip) await move({ ...bounds, x: pointer.x - grip.x, y: pointer.y - grip.y });
  });

  await overlay.setBounds(bounds);
  await page.load();
  // Deferred steps run in reverse: listening stops first, then the timers are cleared, then the
  // windows close.
  starting.defer(() => {
    clearTimeout(stateTimer);
    clearTimeout(menuTimer);
  });
  // Told before the listening starts, so that activity arriving first cannot set a mood while the
  // pet is not to be disturbed.
  handle({ type: 'do-not-disturb', isOn: options.readSettings().dnd });
  starting.defer(
    watchActivity({
      ear: options.ear,
      listRunning: () => machine.running,
      onEvent: handle,
      onRequests(open) {
        requests = open;
        handle({ type: 'requests', count: open.length });
        refreshBubble().catch(failed);
      },
    }),
  );

  // Moves ownership out of `starting`; otherwise returning from this function would close the
  // windows.
  const started = starting.move();
  // Closing one window closes the other, whose own event calls this again. A stack that is already
  // disposed does nothing then.
  const stop = () => started.disposeAsync();
  // Where they are ordinary windows, the person may close one; the other makes no sense alone.
  for (const { window } of [overlay, bubbleOverlay]) {
    window.on('closed', () => void stop().catch(failed));
    window.on('page-gone', () => void stop().catch(failed));
  }
  return {
    stop,
    // True as soon as stopping begins, not only when it has ended.
    isClosed: () => started.disposed,
    async show(): Promise<void> {
      // The display that it was on may be gone.
      displays = await desktop.getDisplays();
      await move(boundsAround(displays, middleOf(bounds), bounds.width));
      await setHidden(false);
    },
    // Grows or shrinks around the middle, so the pet stays where it stands.
    resize: (px: number) => move(boundsAround(displays, middleOf(bounds), px)),
    followSettings(): Promise<void> {
      handle({ type: 'do-not-disturb', isOn: options.readSettings().dnd });
      return refreshBubble();
    },
  };
}
