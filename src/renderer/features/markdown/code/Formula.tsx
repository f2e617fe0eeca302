import { type ReactNode, useMemo } from 'react';
import { createModuleHook } from '../view/lazy-module.ts';

const useTypesetter = createModuleHook(() => import('./typeset.ts'));

export function Formula({ tex, isDisplay, fallback }: { tex: string; isDisplay: boolean; fallback: ReactNode }) {
  const typesetter = useTypesetter();
  const html = useMemo(() => typesetter?.typesetFormula(tex, isDisplay), [typesetter, tex, isDisplay]);
  if (html === undefined) return fallback;
  const delimiter = isDisplay ? '$$' : '$';
  return (
    <span className="formula" dir="ltr">
      <span className="formula-source" hidden>
        {delimiter + tex.trim() + delimiter}
      </span>
      {/* The library escapes the formula, and allows no links or HTML in it. */}
      <span dangerouslySetInnerHTML={{ __html: html }} />
    </span>
  );
}
