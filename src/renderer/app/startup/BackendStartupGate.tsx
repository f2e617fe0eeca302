import { type ReactNode, useEffect, useState } from 'react';
import type { BackendStartupFailureInfo } from '../../../common/records/startup-failure.ts';
import { type FatalStartupFailure, isFatalFailure } from './failures.ts';

interface BackendStartupGateProps {
  renderStarting(): ReactNode;
  renderFailure(failure: FatalStartupFailure): ReactNode;
  renderApplication(): ReactNode;
}

/** Shows what the backend's start calls for, and follows it in every direction without a reload. */
export function BackendStartupGate({ renderStarting, renderFailure, renderApplication }: BackendStartupGateProps) {
  const [state, setState] = useState(readStartupState);
  useEffect(() => {
    setState(readStartupState());
    return globalThis.__backendStartupBridge?.subscribe(setState);
  }, []);

  if (state?.reason === 'backend_startup_pending_slow') return renderStarting();
  return state && isFatalFailure(state) ? renderFailure(state) : renderApplication();
}

function readStartupState(): BackendStartupFailureInfo | null | undefined {
  const bridge = globalThis.__backendStartupBridge;
  return bridge ? bridge.getState() : globalThis.__backendStartupFailure;
}
