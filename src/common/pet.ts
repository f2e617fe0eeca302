/** What the host and the pet's two pages, the animal and its bubble, say to each other. */

export const PET_SIZES = [
  { px: 200, label: 'pet.sizeSmall' },
  { px: 280, label: 'pet.sizeMedium' },
  { px: 360, label: 'pet.sizeLarge' },
] as const;

/** Each has its picture in public/pet-states. */
export type PetState = 'idle' | 'sleeping' | 'working' | 'waiting' | 'happy' | 'error';

export interface BubbleChoice {
  label: string;
  isChecked?: boolean;
  beginsGroup?: boolean;
  /** Names the group that begins here. */
  heading?: string;
  /** Nobody may approve what is out of sight: offered only where the title and the detail are shown whole. */
  needsWholeText?: boolean;
}

/** In the person's language already. */
export interface BubbleContent {
  /** A click counts only for the content that was on screen. */
  serial: number;
  kind: 'menu' | 'request';
  direction: 'ltr' | 'rtl';
  /** The conversation that asks. */
  asker?: string;
  title?: string;
  /** What the agent wants to run or touch. */
  detail?: string;
  failure?: string;
  choices: BubbleChoice[];
}

export interface PetPushes {
  'pet:state': PetState;
  'pet:bubble': BubbleContent;
}

export interface PetCalls {
  /** The outline of what is drawn, as [x, y, length] for each run of pixels in a square of `size`. */
  'pet:outline': { size: number; runs: [number, number, number][] };
  'pet:drag': 'start' | 'move' | 'end';
  'pet:click': undefined;
  'pet:context-menu': undefined;
  /** The bubble has drawn its content, which is this many times as high as it is wide. */
  'pet:bubble-drawn': { serial: number; aspect: number };
  'pet:choose': { serial: number; index: number };
}

/** What the pages find under `globalThis.petHost`. */
export interface PetHost {
  invoke<Name extends keyof PetCalls>(name: Name, payload?: PetCalls[Name]): Promise<unknown>;
  on<Name extends keyof PetPushes>(name: Name, listener: (payload: PetPushes[Name]) => void): void;
}
