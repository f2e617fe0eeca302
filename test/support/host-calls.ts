import type { Page } from 'playwright-core';
import { answerEventName, failureEvent, REQUEST_PREFIX } from '../../src/common/bridge/protocol.ts';
import type {} from '../../src/common/host-interface.ts';

/** Calls a provider of the host from the page, as the window's own code would. */
export function callHost(page: Page, provider: string, data?: unknown): Promise<unknown> {
  const id = crypto.randomUUID();
  const call = {
    request: { id, data },
    requestName: REQUEST_PREFIX + provider,
    answerName: answerEventName(provider, id),
    failureName: failureEvent(provider, id, '').name,
  };
  return page.evaluate(
    ({ request, requestName, answerName, failureName }) =>
      new Promise((resolve, reject) => {
        globalThis.hostAPI?.on(({ value }) => {
          const event = JSON.parse(value);
          if (event.name === answerName) resolve(event.data);
          if (event.name === failureName) reject(new Error(event.data.message));
        });
        globalThis.hostAPI?.emit(requestName, request).catch(reject);
      }),
    call,
  );
}

/** Answers a list that fills with the payloads of this event, as the host sends them to the page. */
export async function recordHostEvents(page: Page, name: string): Promise<unknown[]> {
  const payloads: unknown[] = [];
  const receiver = `receive${crypto.randomUUID()}`;
  await page.exposeFunction(receiver, (text: string) => {
    const event = JSON.parse(text);
    if (event.name === name) payloads.push(event.data);
  });
  await page.evaluate((key) => globalThis.hostAPI?.on(({ value }) => Reflect.get(globalThis, key)(value)), receiver);
  return payloads;
}
