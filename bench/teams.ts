/*
 * Measures a team of six in the real application: how soon a message prompts its receiver, how
 * fast a full board opens, and how smoothly six streams are drawn. A first backend creates the
 * team and stops, then thousands of records are written straight into its database, and only then
 * does the application start on the same data. The hand-over is timed before the window visits the
 * team, so that drawing the page takes no part in it. The streams come last, as they leave all
 * members busy.
 */
import type { Page } from 'playwright-core';
import type { Team, TeamMailboxMessage } from '../src/common/records/team.ts';
import { openDatabase } from '../src/kestcore/base/database/open.ts';
import { createTeamStore } from '../src/kestcore/data/teams/store.ts';
import { startApplication, type TestApplication } from '../test/support/application.ts';
import { startTestBackend } from '../test/support/backend.ts';
import { registerScriptedAgent } from '../test/support/scripted-conversation.ts';
import { createTeam, driveTeam, mailTo } from '../test/support/teams.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import { type Figure, median, repeat } from './figure.ts';

const NAMES = ['Lead', 'Ann', 'Bob', 'Cy', 'Dee', 'Eve'];
const BOARD_ITEMS = 5_000;
const STREAM_SAMPLE_MS = 4_000;

export async function measure(): Promise<Figure[]> {
  using folder = createTemporaryFolder();
  // The application is given the parent folder below, so the records have to lie in this subfolder
  // to be found.
  const team = await seed(`${folder.path}/kestui`);
  await using app = await startApplication({ userDataDir: folder.path });
  await app.backend.call('POST', `/api/teams/${team.id}/session`);
  const handOverMs = await measureHandOverMs(app, team);

  // Wide enough for all six panes to be in view.
  await app.page.setViewportSize({ width: 3_000, height: 1_000 });
  // Since nth counts from zero, the wait that follows ends when the sixth member's input is
  // visible.
  await app.visit(`/team/${team.id}`);
  await app.page
    .locator('main textarea')
    .nth(NAMES.length - 1)
    .waitFor();
  const boardMs = median(await repeat(5, () => measureBoardMs(app.page)));
  const framesPerSecond = await measureFrames(app, team);

  return [
    {
      name: "From a member's send to the start of the receiver's turn",
      value: handOverMs,
      unit: 'ms',
      aim: { atMost: 20 },
    },
    { name: 'Six members streaming at once', value: framesPerSecond, unit: 'frames/s', aim: { atLeast: 45 } },
    { name: 'A board of 5,000 items opened', value: boardMs, unit: 'ms', aim: { atMost: 200 } },
  ];
}

async function seed(dataDir: string): Promise<Team> {
  await using backend = await startTestBackend({ dataDir });
  const { id } = (await registerScriptedAgent(backend, ['--http'])).assistant;
  const team = await createTeam(backend, Object.fromEntries(NAMES.map((name) => [name, id])));
  // Stopped by hand, not left to the end of the scope, so that the backend has let go of the
  // database before it is opened here.
  await backend.stop();

  const database = openDatabase(dataDir, false);
  const store = createTeamStore(database);
  // Wraps around the six members, so any index names one: 11 gives the sixth and 12 the first
  // again.
  const slotAt = (index: number) => team.assistants[index % NAMES.length]?.slot_id ?? '';
  // One transaction for all the records spares a commit for each of the 5,000.
  database.transaction(() => {
    for (let index = 0; index < BOARD_ITEMS; index += 1) {
      // Dates rise with the index, from about five seconds ago for item 0 to one millisecond ago
      // for the last.
      const record = { id: `item-${index}`, created_at: Date.now() - BOARD_ITEMS + index };
      // The sentence stands one to seven times, so that the items differ in height: item 8 holds
      // it twice.
      const content = `Step ${index} is ready for review. `.repeat(1 + (index % 7));
      const mail = {
        from_agent_id: slotAt(index + 1),
        to_agent_id: slotAt(index),
        msg_type: 'message',
        summary: '',
        content,
      };
      // Every fifth record becomes a task, which makes 1,000 tasks and 4,000 messages. Item 11 is
      // a message from the first member to the sixth.
      if (index % 5 === 0)
        store.saveTask(team.id, { ...record, subject: content, status: 'pending', owner: slotAt(index) });
      else store.saveMail(team.id, { ...record, ...mail, files: [], read: true });
    }
  });
  database.close();
  return team;
}

/** From the moment at which the tool has the message to the one at which the receiver's agent is prompted. */
async function measureHandOverMs({ backend }: TestApplication, team: Team): Promise<number> {
  const { ask, listMail, listRows } = driveTeam(backend, team);
  await repeat(15, () => ask('Ann', mailTo('Bob', 'say Got it')));
  // Bob's mailbox also holds seeded messages, and only the text tells the timed ones apart.
  const isTimed = ({ content }: Pick<TeamMailboxMessage, 'content'>) => content === 'say Got it';
  const sent = (await listMail()).filter(isTimed);
  // The nth row is paired with the nth message, so both lists must be in the same order. A message
  // dated 1,000 with a row dated 1,006 counts as 7 ms.
  const given = (await listRows('Bob')).filter(({ content }) => isTimed(content));
  // A row is dated one millisecond before its turn.
  return median(given.map(({ created_at }, index) => created_at + 1 - (sent[index]?.created_at ?? Number.NaN)));
}

async function measureBoardMs(page: Page): Promise<number> {
  const toggle = page.getByTestId('team-view-toggle');
  // The clock runs within the page, so the round trip between this process and the browser is not
  // counted.
  const tookMs = await toggle.getByRole('button', { name: 'Board' }).evaluate(async (button: HTMLElement) => {
    const startMs = performance.now();
    button.click();
    const isShown = () =>
      document.querySelector('[data-testid="team-board"] article')?.checkVisibility({ visibilityProperty: true });
    // Looks once per drawn frame, and not before the first, so the result is as fine as one frame.
    // Until an article exists, isShown gives undefined and the loop goes on.
    do await new Promise(requestAnimationFrame);
    while (!isShown());
    return performance.now() - startMs;
  });
  // Goes back to the panes outside the measured time, so that the next run opens the board anew.
  await toggle.getByRole('button', { name: 'Parallel' }).click();
  await page
    .locator('main textarea')
    .nth(NAMES.length - 1)
    .waitFor();
  return tookMs;
}

async function measureFrames({ backend, page }: TestApplication, team: Team): Promise<number> {
  const { send } = driveTeam(backend, team);
  // The sends go out one by one, and sampling starts only once six elements are marked as
  // streaming. Each reply must therefore outlast the sends after it and the sample.
  for (const name of NAMES) await send(name, 'markdown 15 50');
  await page
    .locator('[data-streaming="true"]')
    .nth(NAMES.length - 1)
    .waitFor();
  return page.evaluate(async (sampleMs) => {
    const startMs = performance.now();
    let frames = 0;
    // Counts animation frames for at least four seconds and divides by the time really taken, as
    // the last frame may end a little later: 240 frames in 4,000 ms are 60 a second.
    for (; performance.now() - startMs < sampleMs; frames += 1) await new Promise(requestAnimationFrame);
    return (frames * 1_000) / (performance.now() - startMs);
  }, STREAM_SAMPLE_MS);
}
