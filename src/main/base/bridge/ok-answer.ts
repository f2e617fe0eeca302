import type { BridgeProvider } from '../../../common/bridge/endpoints.ts';
import type { OkAnswer, SuccessAnswer } from '../../../common/records/host-answer.ts';
import { errorMessage } from '../../../common/values.ts';

/** Answers a call with an ok record. With a `failureCode`, the reason goes to the log and the window gets the code. */
export function provideOk<Data, Params>(
  call: BridgeProvider<OkAnswer<Data>, Params>,
  work: (params: Params) => Promise<Data>,
  failureCode?: string,
): void {
  call.provider(async (params) => {
    try {
      return { ok: true, data: await work(params) };
    } catch (error) {
      if (failureCode) console.warn(`[Orvel Rure] ${failureCode}:`, errorMessage(error));
      return { ok: false, error: failureCode ?? errorMessage(error) };
    }
  });
}

/** The other form of a record that holds either data or the reason of a failure. */
export async function answerSuccess<Data>(
  work: () => Data | Promise<Data>,
  emptyData?: Data,
): Promise<SuccessAnswer<Data>> {
  try {
    return { success: true, data: await work() };
  } catch (error) {
    return { success: false, data: emptyData, msg: errorMessage(error) };
  }
}
