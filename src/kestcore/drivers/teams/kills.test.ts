/*
 * Kills the backend again and again while three scripted agents write to each other, starting it
 * anew on the same data folder each time. Once the team has come to rest, it compares the mail
 * that was stored with the rows each member was given, and looks for failures, unfinished work and
 * leftover processes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { listProcesses } from '../../../../test/support/processes.ts';
import { registerScriptedAgent } from '../../../../test/support/scripted-conversation.ts';
import { createTeam, driveTeam, mailTo } from '../../../../test/support/teams.ts';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { MessagePage } from '../../../common/records/message.ts';

const KILLS = 20;
const MEMBERS = ['Lead', 'Ann', 'Bob'];

test('kills at any moment of a busy run lose no mail, double none, and leave no slot or process behind', {
  timeout: 400_000,
}, async () => {
  // Disposed of only when the function ends, after the `finally` block has stopped the backend.
  using folder = createTemporaryFolder();
  let backend = await startTestBackend({ dataDir: folder.path });
  try {
    // Stands in the command line of the agents, so that they can be told from other processes at
    // the end.
    const marker = `--of=${folder.path}`;
    const { id } = (await registerScriptedAgent(backend, ['--http', marker])).assistant;
    const record = await createTeam(backend, { Lead: id, Ann: id, Bob: id });
    // Looks up `backend` at each call, since the variable holds another one after every kill.
    const team = driveTeam({ call: (...request) => backend.call(...request) }, record);
    await team.ask('Ann', 'remember quince');

    for (let kill = 0; kill < KILLS; kill += 1) {
      await team.send('Ann', `slow 3 20 ; ${mailTo('Bob', `say from Ann ${kill}`)}`);
      await team.send('Bob', `${mailTo('*', `say from Bob ${kill}`)} ; slow 3 20`);
      // Every fourth kill hits the start of the agents, the others their work.
      if (kill % 4 > 0) await backend.call('POST', `${team.path}/session`);
      // A random moment within 700 ms, so the kills fall on different steps from run to run.
      await delay(Math.random() * 700);
      await backend.stop('SIGKILL');
      backend = await startTestBackend({ dataDir: folder.path });
    }
    await team.waitUntilDone();

    const mails = await team.listMail();
    // Two messages in each of the 20 rounds and the "remember quince" before them make 41.
    assert.equal(mails.filter(({ from_agent_id }) => from_agent_id === 'user').length, 2 * KILLS + 1);
    assert.deepEqual(
      mails.filter(({ read }) => !read),
      [],
    );
    for (const name of MEMBERS) {
      const own = team.slot(name).slot_id;
      // Mail to everybody is due to each member but its sender: what Bob writes to "*" is expected
      // at Lead and Ann.
      const due = mails.filter(
        ({ msg_type, from_agent_id: from, to_agent_id: to }) =>
          msg_type === 'message' && (to === own || (to === '*' && from !== own)),
      );
      const given = (await team.listRows(name)).filter(
        ({ position, content }) => position === 'right' || content.teammateMessage,
      );
      // Both lists are sorted, so order does not matter, but a lost message or a second copy makes
      // them differ.
      assert.deepEqual(given.map(({ content }) => content.content).sort(), due.map(({ content }) => content).sort());
      assert.deepEqual(
        given.filter(({ status }) => status !== 'finish'),
        [],
      );
      assert.equal((await team.getWork(name))?.state, 'idle');
      const { items } = await backend.call<MessagePage>(
        'GET',
        `/api/conversations/${team.slot(name).conversation_id}/messages?limit=200`,
      );
      const failures = items.flatMap((row) => (row.type === 'tips' ? (row.content.error?.code ?? []) : []));
      // Each member must have been interrupted at least once, and no other error code may appear.
      assert.deepEqual([...new Set(failures)], ['KESTUI_TEAM_RESUMES']);
    }
    // Ann must still know what she was told before the first kill.
    assert.match(await team.ask('Ann', 'recall'), /quince/);

    await backend.stop();
    await waitFor('the agents to end', () => !listProcesses().some(({ command }) => command.includes(marker)));
  } finally {
    await backend.stop();
  }
});
