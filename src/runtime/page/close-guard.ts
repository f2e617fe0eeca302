/** While the guard is on, closing the window makes the browser ask first, and the runtime answers in the person's place. */
export function createCloseGuard(): (isOn: boolean) => void {
  let isOn = false;
  let lastNavigation: NavigateEvent | undefined;

  navigation.addEventListener('navigate', (event) => {
    lastNavigation = event.destination.sameDocument || event.downloadRequest !== null ? undefined : event;
  });
  addEventListener('beforeunload', (event) => {
    // A page that reloads itself unloads too, but its window stays.
    const isNavigating = lastNavigation !== undefined && !lastNavigation.defaultPrevented;
    lastNavigation = undefined;
    if (isOn && !isNavigating) event.preventDefault();
  });

  return (value) => {
    isOn = value;
  };
}
