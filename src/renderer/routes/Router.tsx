/*
 * Shows an empty state with the brand text, whatever the route.
 */
import { useTranslation } from 'react-i18next';
import { EmptyState } from '../widgets/states.tsx';

export function Router() {
  const { t } = useTranslation();
  return <EmptyState text={t('login.brand')} />;
}
