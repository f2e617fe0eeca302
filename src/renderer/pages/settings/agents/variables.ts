import { generateId } from '../../../base/values/id.ts';

export interface VariableRow {
  id: string;
  name: string;
  /** What the user typed. */
  value: string;
  /** Stands for the saved value, which stays unless another is typed. */
  mask?: string;
}

export function createVariableRow(name = '', mask?: string): VariableRow {
  return { id: generateId(), name, value: '', mask };
}

export function toVariableRows(masks: Record<string, string> | null | undefined): VariableRow[] {
  return Object.entries(masks ?? {}).map(([name, mask]) => createVariableRow(name, mask));
}

export function toVariables(rows: readonly VariableRow[]): Record<string, string> {
  return Object.fromEntries(
    rows.filter(({ name }) => name.trim()).map(({ name, value, mask = '' }) => [name.trim(), value || mask]),
  );
}

/** The key of a text that says why the rows cannot be saved. */
export function findVariablesError(rows: readonly VariableRow[]): string | undefined {
  const names = rows.map(({ name }) => name.trim()).filter(Boolean);
  if (new Set(names).size < names.length) return 'settings.repair.duplicateKeysError';
  const hasNamelessValue = rows.some(({ name, value, mask }) => !name.trim() && (value || mask));
  return hasNamelessValue ? 'settings.assistantNameRequired' : undefined;
}
