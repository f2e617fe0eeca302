import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { writeCodexBundle } from '../../scripts/codex-bundle/bundle.ts';
import { PASSWORD } from './account-service.ts';
import type { BackendClient } from './backend-client.ts';
import { submitLogin } from './webui.ts';

/** Writes a Codex bundle into the folder, around the scripted agent unless told otherwise, and gives the variables. */
export function setUpAccountEdition(folder: string, origin: string, codex = wrapScriptedAgent(folder)) {
  writeCodexBundle(folder, codex);
  return { ORVEL_COMMERCIAL_ENABLED: '1', ORVEL_ACCOUNT_URL: origin, KESTUI_E2E_CODEX_ROOT: folder };
}

export const creditsOf = (page: Page) => page.locator('header').getByRole('button', { name: 'Credits & plans' });

export async function signIn(page: Page, username: string): Promise<void> {
  await submitLogin(page, PASSWORD, username);
  await creditsOf(page).waitFor();
}

/** The backend knows the account only through the gateway, so these calls go the window's way. */
export function callAsWindow(page: Page): BackendClient['call'] {
  return (method, path, body) =>
    page.evaluate(
      async ({ url, ...init }) => {
        const response = await fetch(url, { ...init, headers: { 'content-type': 'application/json' } });
        const answer = await response.json();
        if (!response.ok) throw new Error(`${url}: ${answer.error}`);
        return answer.data;
      },
      { url: path, method, body: JSON.stringify(body) },
    );
}

function wrapScriptedAgent(folder: string) {
  const executable = join(folder, 'scripted-codex');
  const agent = join(import.meta.dirname, 'scripted-agent.ts');
  writeFileSync(executable, `#!/bin/sh\nexec '${process.execPath}' '${agent}' --http "$@"\n`);
  return { executable, version: '0.0.1' };
}
