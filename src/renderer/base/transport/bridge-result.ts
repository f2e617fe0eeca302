import type { OkAnswer } from '../../../common/records/host-answer.ts';

/** The data of a host's ok record. Its error becomes a failure. */
export function unwrapBridgeResult<Data>(answer: OkAnswer<Data>): Data {
  if (!answer.ok) throw new Error(answer.error);
  return answer.data;
}
