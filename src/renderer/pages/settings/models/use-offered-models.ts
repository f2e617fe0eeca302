import { useRef, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { type ProviderForm, toAccess } from './provider-form.ts';

interface Offer {
  isLoading?: boolean;
  models?: string[];
  error?: string;
}

/** The models that the provider in the form lists. `id` lets the backend put saved keys in the place of masks. */
export function useOfferedModels(form: ProviderForm, id: string | undefined, onAddressFixed: (url: string) => void) {
  const [offer, setOffer] = useState<Offer>({});
  const latestRequest = useRef(0);

  /** For when the address or the key changes: an answer that is still on its way is dropped too. */
  function forget(): void {
    latestRequest.current += 1;
    setOffer({});
  }

  async function load(): Promise<void> {
    if (offer.isLoading || offer.models) return;
    const request = latestRequest.current;
    setOffer({ isLoading: true });
    try {
      const list = await ipcBridge.mode.fetchModelList.invoke({ ...toAccess(form), id, try_fix: true });
      if (request !== latestRequest.current) return;
      setOffer({ models: list.models });
      if (list.fixed_base_url) onAddressFixed(list.fixed_base_url);
    } catch (error) {
      if (request === latestRequest.current) setOffer({ error: getErrorMessage(error) });
    }
  }

  return { ...offer, load, forget };
}
