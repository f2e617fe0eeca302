import { PackageOpen } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { Button } from '../../base/kit/index.ts';
import { HOME_PATH, LOGIN_PATH } from '../../base/navigation/navigation.ts';
import { EmptyState } from '../../base/widgets/states.tsx';

/** Stands at the address of a page that this version does not have. */
export function UnavailablePage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const canLeave = ![HOME_PATH, LOGIN_PATH].includes(useLocation().pathname);
  return (
    <EmptyState icon={PackageOpen} text={t('common.pageUnavailable')}>
      {canLeave && <Button onClick={() => navigate(HOME_PATH)}>{t('common.back')}</Button>}
    </EmptyState>
  );
}
