/*
 * Opens the application's pages in a desktop window, a signed-in browser and the account edition,
 * and fails on whatever the page audit reports. Each test prepares its edition and an audit of its
 * page, then passes them to walk, which creates records, visits the pages and follows the former
 * addresses. Where there is a login page, it is checked before the sign-in, since walk needs a
 * page that is already past it.
 */
import assert from 'node:assert/strict';
import { after, type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { callAsWindow, setUpAccountEdition, signIn } from '../support/account-edition.ts';
import { startAccountService } from '../support/account-service.ts';
import { startApplication } from '../support/application.ts';
import type { BackendClient } from '../support/backend-client.ts';
import { removeNewer } from '../support/former-browser.ts';
import { auditPage, type PageAudit } from '../support/page-audit.ts';
import { createRouteRecords } from '../support/route-records.ts';
import { PAGES, REDIRECTS } from '../support/route-table.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { startSkillRegistry } from '../support/skill-registry.ts';
import { skillFile } from '../support/skills.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';
import { startHeadless, startVisitorBrowser, submitLogin } from '../support/webui.ts';

const registry = await startSkillRegistry({ brewing: { 'SKILL.md': skillFile('brewing') } });
// A top-level using declaration would close the registry once the module had been evaluated, while
// tests may still need it.
after(() => registry[Symbol.dispose]());

// One test holds all the routes of an edition.
const LONG = { timeout: 600_000 };

/**
 * An address ending in "#/settings/tools" gives "/settings/tools".
 */
const currentRoute = (page: Page) => new URL(page.url()).hash.slice(1);

/**
 * Needs just the call method of a backend, so the account edition can pass a function that works
 * through its window.
 */
async function walk(
  t: TestContext,
  audit: PageAudit,
  backend: Pick<BackendClient, 'call'>,
  assistantId: string,
): Promise<void> {
  const { page } = audit;
  using folder = createTemporaryFolder();
  const records: Record<string, string> = await createRouteRecords(backend, assistantId, folder.path);
  // With the theme following the system, the colour scheme emulated during the inspection decides
  // how the page looks. The reload comes after this and the new records, so the page starts with
  // both.
  await backend.call('PUT', '/api/settings/client', { 'theme.activeId': 'system' });
  await page.setViewportSize({ width: 1280, height: 800 });
  await audit.reload();
  await page.getByTestId('guid-input').waitFor();

  // The whole route is the key: if records holds "abc" for "/conversation/:id", the path becomes
  // "/conversation/abc". A route with a parameter but no record fails by name. Only the first
  // parameter is replaced.
  const pathOf = (route: string) =>
    route.replace(/:\w+/, () => records[route] ?? assert.fail(`${route} needs a record`));

  async function open(path: string): Promise<void> {
    // Nothing would be redrawn for the same address, and the wait below would run into its
    // timeout.
    if (path === currentRoute(page)) return;
    // React draws the next page when it finds the time, and until then the last one stands still.
    const last = await page.evaluateHandle((hash) => {
      const elements = [...document.querySelectorAll('main *')];
      location.assign(hash);
      return elements;
    }, `#${path}`);
    // One old element leaving the document is enough, because parts shared by both pages may stay.
    await page.waitForFunction((elements) => elements.some(({ isConnected }) => !isConnected), last);
  }

  for (const route of Object.keys(PAGES)) {
    await t.test(route, async () => {
      const path = pathOf(route);
      await open(path);
      await audit.settle();
      // Compared after settling, so a page that redirects elsewhere is noticed.
      assert.equal(currentRoute(page), path);
      const findings = await audit.inspect((colorScheme) => page.emulateMedia({ colorScheme }));
      assert.deepEqual([...findings, ...audit.takeFaults()], []);
    });
  }

  await t.test('a link shows that it has the focus', async () => {
    await open('/scheduled');
    const link = page.locator('main').getByRole('link', { name: /Greeting/ });
    // Pressing a key focuses the link first, and Shift does not follow it as Enter would.
    await link.press('Shift');
    assert.equal(await link.evaluate((element) => getComputedStyle(element).outlineStyle), 'solid');
  });

  await t.test('every former address leads to a page', async () => {
    // The login address joins the former ones because a signed-in user must be led on from it. The
    // result has to equal a key of PAGES literally, so a path with a filled-in id would not count.
    for (const route of [...Object.keys(REDIRECTS), '/login']) {
      await page.evaluate((hash) => location.assign(hash), `#${pathOf(route)}`);
      await waitFor(
        `${route} to lead to a page`,
        async () => (await page.evaluate(() => location.hash.slice(1))) in PAGES,
      );
    }
    await audit.settle();
    assert.deepEqual(audit.takeFaults(), []);
  });
}

/** Before the sign-in, refused calls are how the page learns that nobody is signed in. */
async function checkLoginPage(audit: PageAudit): Promise<void> {
  const { page } = audit;
  await audit.reload();
  await page.locator('[name=username]').waitFor();
  await audit.settle();
  // The theme is switched with the page's own button here, as walk's change of the setting comes
  // after the sign-in.
  const findings = await audit.inspect((theme) =>
    page.getByRole('button', { name: `Switch to ${theme} theme` }).click(),
  );
  assert.deepEqual([...findings, ...audit.takeFaults().filter((fault) => fault.startsWith('page error'))], []);
}

test('every route opens cleanly in the desktop window', LONG, async (t) => {
  await using app = await startApplication({ env: registry.env });
  const { assistant } = await registerScriptedAgent(app.backend, ['--http']);
  await walk(t, await auditPage(app.page), app.backend, assistant.id);
});

test('every route opens cleanly in a signed-in browser of spring 2023', LONG, async (t) => {
  await using server = await startHeadless();
  await using browser = await startVisitorBrowser();
  const page = await browser.open('about:blank');
  // Init scripts run before a page's own scripts on later navigations, so this must precede the
  // goto.
  await page.addInitScript(removeNewer);
  await page.goto(server.lanUrl);
  const audit = await auditPage(page);
  await t.test('/login', () => checkLoginPage(audit));
  await submitLogin(page, server.password);
  // The input appears once the login has gone through, and walk may start from there.
  await page.getByTestId('guid-input').waitFor();
  const { assistant } = await registerScriptedAgent(server.backend, ['--http']);
  await walk(t, audit, server.backend, assistant.id);
});

test('every route opens cleanly in the account edition', LONG, async (t) => {
  using service = await startAccountService();
  using folder = createTemporaryFolder();
  await using app = await startApplication({
    env: { ...registry.env, ...setUpAccountEdition(folder.path, service.origin) },
  });
  // The account must exist before signIn uses it.
  service.add('ada');
  const audit = await auditPage(app.page);
  await t.test('/login', () => checkLoginPage(audit));
  await signIn(app.page, 'ada');
  await walk(t, audit, { call: callAsWindow(app.page) }, 'generated-codex');
});
