import type { ApiConversation } from '../../src/common/records/conversation.ts';
import type { CronJob } from '../../src/common/records/cron.ts';
import type { MessagePage } from '../../src/common/records/message.ts';
import type { BackendClient } from './backend-client.ts';
import { skillFile } from './skills.ts';
import { createTeam } from './teams.ts';
import { writeFiles } from './temporary-folder.ts';
import { waitFor } from './wait-for.ts';

/** Gives every list a row, and answers the record that stands for the parameter of each route that has one. */
export async function createRouteRecords({ call }: Pick<BackendClient, 'call'>, assistantId: string, folder: string) {
  const begin = (name: string) =>
    call<ApiConversation>('POST', '/api/conversations', { name, assistant: { id: assistantId } });
  const [conversation, archived] = [await begin('Notes'), await begin('Old notes')];
  const messages = `/api/conversations/${conversation.id}/messages`;
  await call('POST', messages, { content: 'think ; tool ; diff ; markdown' });
  await waitFor('the reply', async () => {
    const last = (await call<MessagePage>('GET', messages)).items.at(-1);
    return last?.type === 'text' && last.position === 'left' && last.status === 'finish';
  });
  await call('POST', `/api/sidebar/conversation/${archived.id}/archive`);
  const team = await createTeam({ call }, { Lead: assistantId, Writer: assistantId });
  const job = await call<CronJob>('POST', '/api/cron/jobs', {
    name: 'Greeting',
    prompt: 'say hello',
    schedule: { kind: 'cron', expr: '0 9 29 2 *', tz: 'UTC' },
    execution_mode: 'new_conversation',
    agent_config: { assistant_id: assistantId },
  });
  writeFiles(folder, { 'baking/SKILL.md': skillFile('baking') });
  await call('POST', '/api/skills/import', { skill_path: `${folder}/baking` });
  await call('POST', '/api/memory', { category: 'preference', content: 'Likes short answers' });

  return {
    '/conversation/:id': conversation.id,
    '/team/:id': team.id,
    '/scheduled/:job_id': job.id,
    '/skills/detail/:skillName': 'baking',
    '/settings/skills/detail/:skillName': 'baking',
    // Neither can have a record: no extension is ever loaded, and the former address drops its parameter.
    '/settings/ext/:tabId': 'none',
    '/settings/agent/:id/repair': 'kestrix',
  };
}
