/*
 * Connects the pet's stored settings with its window. The providers read from the config store,
 * and their changes are stored and passed on to the live pet, if there is one. Opening, stopping,
 * resizing and following settings go through one queue, so `live` is not replaced halfway through
 * another change. `openSoon` opens an enabled pet after a delay.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { PET_SIZES } from '../../../common/pet.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import { isRecord } from '../../../common/values.ts';
import type { Desktop } from '../../../runtime/index.ts';
import { isHiddenE2E } from '../../base/launch/flags.ts';
import { logFailure } from '../../base/log/failures.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';
import type { Point } from './geometry.ts';
import type { LivePet, PetOptions } from './pet-window.ts';

const OPENING_DELAY_MS = 3_000;
const DEFAULT_SIZE = 280;

export type Pet = ReturnType<typeof startPet>;

/** Answers the pet's settings. All else of it is loaded only when it is switched on. */
export function startPet(
  config: JsonStore,
  getDesktop: () => Promise<Desktop>,
  host: Pick<PetOptions, 'ear' | 'readLanguage' | 'openChat'>,
) {
  // Changes take turns, or a quick on and off would leave a window behind.
  const enqueue = createSerialQueue();
  // Stays set after the windows were closed by hand, so `isClosed` has to be asked as well.
  let live: LivePet | undefined;
  let timer: NodeJS.Timeout | undefined;

  const isEnabled = () => config.getSync('pet.enabled') === true;
  // A stored size that is not in `PET_SIZES` reads as 280. Without stored values do-not-disturb is
  // off and confirmations are on.
  const readSettings = () => ({
    size: PET_SIZES.find(({ px }) => px === config.getSync('pet.size'))?.px ?? DEFAULT_SIZE,
    dnd: config.getSync('pet.dnd') === true,
    confirmEnabled: config.getSync('pet.confirmEnabled') !== false,
  });

  // `Number.isFinite` does not convert, so a stored text such as "12" counts as no place, and the
  // pet starts at home.
  function readPlace(): Point | undefined {
    const place = config.getSync('pet.place');
    if (!isRecord(place) || !Number.isFinite(place.x) || !Number.isFinite(place.y)) return undefined;
    return { x: Number(place.x), y: Number(place.y) };
  }
  const savePlace = (middle: Point | undefined) =>
    middle ? config.set('pet.place', middle) : config.remove('pet.place');

  const createPetWindow = () =>
    enqueue(async () => {
      if (isHiddenE2E) return console.warn('[Pet] Desktop pet is not supported in headless mode');
      // A pet that is open is shown again; a second start would open two more windows.
      if (live && !live.isClosed()) return live.show();
      const { startPetWindow } = await import('./pet-window.ts');
      // `live` is set only after a successful start, so a failed one can be tried again.
      live = await startPetWindow(await getDesktop(), {
        ...host,
        readSettings,
        readPlace,
        savePlace,
        setSize,
        setDnd,
      });
    });

  const destroyPetWindow = () =>
    enqueue(async () => {
      // Also cancels an opening from `openSoon` that is still waiting.
      clearTimeout(timer);
      if (!live) return;
      await live.stop();
      live = undefined;
      console.info('[Pet] Pet windows destroyed');
    });

  const resizePetWindow = (px: number) => enqueue(async () => live?.resize(px));

  // An unknown size is refused before anything is stored. The size is stored even when there is no
  // pet to resize, and counts at its next start.
  async function setSize(px: number): Promise<void> {
    if (!PET_SIZES.some((size) => size.px === px)) throw new Error(`The pet has no size of ${px} px`);
    await config.set('pet.size', px);
    await resizePetWindow(px);
  }

  async function setSwitch(key: string, isOn: boolean): Promise<void> {
    // Stored first, because `followSettings` reads the settings again instead of being given the
    // value.
    await config.set(key, isOn);
    await enqueue(async () => live?.followSettings());
  }
  const setDnd = (isOn: boolean) => setSwitch('pet.dnd', isOn);
  const setPetConfirmEnabled = (isOn: boolean) => setSwitch('pet.confirmEnabled', isOn);

  const { systemSettings } = ipcBridge;
  systemSettings.getPetEnabled.provider(isEnabled);
  systemSettings.getPetSize.provider(() => readSettings().size);
  systemSettings.getPetDnd.provider(() => readSettings().dnd);
  systemSettings.getPetConfirmEnabled.provider(() => readSettings().confirmEnabled);
  systemSettings.setPetSize.provider(({ size }) => setSize(size));
  systemSettings.setPetDnd.provider(({ dnd }) => setDnd(dnd));
  systemSettings.setPetConfirmEnabled.provider(({ enabled }) => setPetConfirmEnabled(enabled));
  systemSettings.setPetEnabled.provider(async ({ enabled }) => {
    // The window comes before the setting: if opening fails, the caller gets the error and
    // `pet.enabled` keeps its old value.
    await (enabled ? createPetWindow() : destroyPetWindow());
    await config.set('pet.enabled', enabled);
  });

  // `showPetWindow` does nothing while `live` is unset, so it cannot open a pet that was not
  // started before.
  return {
    resizePetWindow,
    destroyPetWindow,
    /** A pet that was closed by hand counts as hidden, and comes back too. */
    showPetWindow: async () => live && createPetWindow(),
    /** After the main window, which must not wait for it. A pet that is there stays as it is, also a hidden one. */
    openSoon(): void {
      if (isHiddenE2E) return;
      timer = setTimeout(() => {
        // The setting is read when the timer fires, so a change during the delay counts. An open
        // pet is left alone because `createPetWindow` would bring a hidden one back.
        if (!isEnabled() || live?.isClosed() === false) return;
        createPetWindow().catch(logFailure('[Pet] Failed to initialize:'));
      }, OPENING_DELAY_MS);
    },
  };
}
