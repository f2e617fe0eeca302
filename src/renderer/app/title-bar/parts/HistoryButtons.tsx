/*
 * Gives the title bar its own back and forward buttons, over a list of visited paths kept in
 * component state. Each change of location passes through an effect into `recordVisit`; a click
 * moves the index first and then navigates, marked so that the effect leaves the list alone.
 */
import { ArrowLeft, ArrowRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { createPath, NavigationType, useLocation, useNavigate, useNavigationType } from 'react-router';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { recordVisit, type Visits } from '../visits.ts';

/** The state of a navigation made by these buttons, which is no new visit. */
const HISTORY_STEP = 'history-step';

/** Back and forward. Stays mounted while it is hidden, as it keeps the list of visits. */
export function HistoryButtons({ isHidden }: { isHidden: boolean }) {
  const { t } = useTranslation();
  const { canBack, canForward, back, forward } = useNavigationHistory();
  if (isHidden) return null;
  return (
    <>
      <IconButton
        size="bar"
        icon={ArrowLeft}
        isMirrored
        label={t('common.historyBack')}
        disabled={!canBack}
        onClick={back}
      />
      <IconButton
        size="bar"
        icon={ArrowRight}
        isMirrored
        label={t('common.forward')}
        disabled={!canForward}
        onClick={forward}
      />
    </>
  );
}

function useNavigationHistory() {
  const navigate = useNavigate();
  const location = useLocation();
  const isReplacement = useNavigationType() === NavigationType.Replace;
  // Starts with the page that is open at mounting, so the effect's first run finds the same path
  // and changes nothing.
  const [visits, setVisits] = useState<Visits>({ paths: [createPath(location)], index: 0 });

  useEffect(() => {
    // `goTo` has already moved the index. Other replacements are redirects and do get recorded.
    if (isReplacement && location.state === HISTORY_STEP) return;
    setVisits((current) => recordVisit(current, createPath(location), isReplacement));
  }, [location, isReplacement]);

  function goTo(index: number): void {
    const path = visits.paths[index];
    // An index outside the list gives undefined.
    if (path === undefined) return;
    setVisits({ ...visits, index });
    // Replaces the entry, so that steps taken here do not lengthen the browser's own history.
    void navigate(path, { replace: true, state: HISTORY_STEP });
  }

  return {
    canBack: visits.index > 0,
    canForward: visits.index < visits.paths.length - 1,
    back: () => goTo(visits.index - 1),
    forward: () => goTo(visits.index + 1),
  };
}
