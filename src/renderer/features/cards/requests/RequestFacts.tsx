import { useTranslation } from 'react-i18next';
import useSWRImmutable from 'swr/immutable';
import type { CronSchedule } from '../../../../common/records/cron.ts';
import { limitAccents } from '../../../base/values/text.ts';
import { getListedConversation } from '../../../state/conversations/conversation-list.ts';
import { useMediaProfiles } from '../../../state/media/profiles.ts';
import { describeCronExpression, describeCronSchedule, formatCronTime } from '../../../state/schedules/wording.ts';
import { FactList } from './FactList.tsx';
import type { Fact } from './facts.ts';

/** What will be sent, for whoever has to approve it. */
export function RequestFacts({ facts }: { facts: Fact[] }) {
  const { i18n } = useTranslation();

  function draw({ name, text, schedule }: Fact) {
    if (schedule) return <Times schedule={schedule} />;
    if (name === 'next_run') return formatCronTime(Number(text), i18n.language);
    if (name === 'profileId') return <ModelName id={text} />;
    if (name === 'conversation_id') return getListedConversation(text)?.name ?? text;
    return limitAccents(text);
  }
  return <FactList facts={facts.map((fact) => ({ label: fact.label, content: draw(fact) }))} />;
}

/** A library tells the rarer times, such as "on day 1 of the month". */
function Times({ schedule }: { schedule: CronSchedule }) {
  const { t, i18n } = useTranslation();
  const isRare = schedule.kind === 'cron' && describeCronExpression(schedule.expr, t) === undefined;
  const { data: description = schedule.description } = useSWRImmutable(
    isRare && ['cron-words', schedule.expr, i18n.language],
    async ([, expression, language]) => {
      const { toString: tell } = await import('cronstrue/i18n');
      const locale = /^(zh|pt)/.test(language) ? language.replace('-', '_') : language.slice(0, 2);
      return tell(expression, { locale, use24HourTimeFormat: true, throwExceptionOnParseError: false });
    },
  );
  return describeCronSchedule({ schedule: { ...schedule, description } }, t);
}

function ModelName({ id }: { id: string }) {
  const { data: profiles } = useMediaProfiles();
  return profiles?.find((profile) => profile.id === id)?.name ?? id;
}
