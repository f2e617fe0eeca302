import { useTranslation } from 'react-i18next';
import useSWRImmutable from 'swr/immutable';
import { showDirectionSigns } from '../../../../common/direction-signs.ts';
import { limitAccents } from '../../../base/values/text.ts';
import { getListedConversation } from '../../../state/conversations/conversation-list.ts';
import { useMediaProfiles } from '../../../state/media/profiles.ts';
import { getForeignTimeZone } from '../../../state/schedules/time-zone.ts';
import { describeCronExpression, describeCronSchedule, formatCronTime } from '../../../state/schedules/wording.ts';
import { FactList } from './FactList.tsx';
import type { CronTimes, Fact } from './facts.ts';

/** What will be sent, for whoever has to approve it. */
export function RequestFacts({ facts }: { facts: Fact[] }) {
  function draw({ name, text, schedule }: Fact) {
    if (schedule) return <Times schedule={schedule} />;
    if (name === 'profileId') return <ModelName id={text} />;
    if (name === 'conversation_id') return getListedConversation(text)?.name ?? text;
    return limitAccents(showDirectionSigns(text));
  }
  return <FactList facts={facts.map((fact) => ({ label: fact.label, content: draw(fact) }))} />;
}

/** Libraries tell the rarer times, such as "on day 1 of the month", and when another zone's time comes here. */
function Times({ schedule }: { schedule: CronTimes }) {
  const { t, i18n } = useTranslation();
  const isRare = describeCronExpression(schedule.expr, t) === undefined;
  const { data } = useSWRImmutable(
    (isRare || getForeignTimeZone(schedule)) && ['cron-times', schedule.expr, schedule.tz, i18n.language],
    async () => {
      const [{ Cron }, { toString: tell }] = await Promise.all([import('croner'), import('cronstrue/i18n')]);
      const { language } = i18n;
      const locale = /^(zh|pt)/.test(language) ? language.replace('-', '_') : language.slice(0, 2);
      const next = new Cron(schedule.expr, { timezone: schedule.tz, mode: '5-part' }).nextRun();
      return {
        description: tell(schedule.expr, { locale, use24HourTimeFormat: true }),
        next: next && t('cron.nextRunAt', { time: formatCronTime(next.getTime(), language) }),
      };
    },
  );
  const wording = describeCronSchedule({ schedule: { ...schedule, ...data } }, t);
  return data?.next ? `${wording}\n${data.next}` : wording;
}

function ModelName({ id }: { id: string }) {
  const { data: profiles } = useMediaProfiles();
  return profiles?.find((profile) => profile.id === id)?.name ?? id;
}
