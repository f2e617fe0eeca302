/*
 * Runs a load on mount and keeps its value or its failure, with `reload` to run it again and
 * `fail` to report an error from elsewhere.
 */
import { useCallback, useEffect, useState } from 'react';
import { errorMessage } from '../common/values.ts';

/** `load` must stay the same function. */
export function useLoaded<Value>(load: () => Promise<Value>) {
  const [state, setState] = useState<{ value?: Value; failure?: string }>({});
  const fail = useCallback((error: unknown) => setState({ failure: errorMessage(error) }), []);
  // What was there stays until the load ends; then a value clears the failure, or a failure the
  // value.
  const reload = useCallback(() => void load().then((value) => setState({ value }), fail), [load, fail]);
  useEffect(reload, [reload]);
  return { ...state, reload, fail };
}
