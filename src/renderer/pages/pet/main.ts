// The pet's two windows are a page of their own, which shares no script with the application's.
import type { PetHost } from '../../../common/pet.ts';
import colors from '../../base/theme/colors.css?inline';
import { showAnimal } from './animal.ts';
import { showBubble } from './bubble.ts';
import './pet.css';

declare global {
  var petHost: PetHost;
}

document.head.append(Object.assign(document.createElement('style'), { textContent: colors }));
document.addEventListener('contextmenu', (event) => event.preventDefault());
const query = new URLSearchParams(location.search);
// The main window keeps its appearance here.
const followTheme = () =>
  document.documentElement.setAttribute('data-theme', localStorage.getItem('__kestui_theme') ?? 'light');
followTheme();
addEventListener('storage', followTheme);
document.documentElement.classList.toggle('cut-out', query.has('cut-out'));
// Windows are hidden by their title, so no two may share one.
document.title = query.has('bubble') ? '💬' : '🐾';
if (query.has('bubble')) showBubble(petHost);
else showAnimal(petHost);
