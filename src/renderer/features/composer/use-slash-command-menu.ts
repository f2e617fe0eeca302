import { type KeyboardEvent, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SlashCommandMenuProps } from './SlashCommandMenu.tsx';
import { filterSlashCommands, findMatchIndices, getSlashQuery, type SlashCommandItem } from './slash-commands.ts';

interface Options {
  input: string;
  commands: readonly SlashCommandItem[];
  onExecuteBuiltin(name: string): void;
  /** The caller sets its text to a slash, the name and a blank. */
  onSelectTemplate(name: string): void;
}

/** While `isOpen`, draw `<SlashCommandMenu {...menuProps} />`. Offer `onKeyDown` the keys of the text first. */
export function useSlashCommandMenu({ input, commands, onExecuteBuiltin, onSelectTemplate }: Options) {
  const { t } = useTranslation();
  const id = useId();
  const query = getSlashQuery(input);
  const fresh = { query, isDismissed: false };
  /** By its name, since an agent's commands may join the list while it is open. */
  const [state, setState] = useState<typeof fresh & { activeName?: string }>(fresh);
  if (state.query !== query) setState(fresh);

  const matches = state.isDismissed ? [] : filterSlashCommands(input, commands);
  const isOpen = matches.length > 0;
  const activeIndex = Math.max(
    0,
    matches.findIndex(({ name }) => name === state.activeName),
  );
  const activate = (index: number) => {
    const activeName = matches[index]?.name;
    if (activeName !== state.activeName) setState({ ...state, activeName });
  };
  const dismiss = () => setState({ ...state, isDismissed: true });

  function choose(index: number): void {
    const command = matches[index];
    if (!command) return;
    dismiss();
    if (command.kind === 'builtin' && command.selectionBehavior !== 'insert') onExecuteBuiltin(command.name);
    else onSelectTemplate(command.name);
  }

  /** True when the menu took the key. */
  function onKeyDown(event: KeyboardEvent): boolean {
    if (!isOpen) return false;
    const { key, shiftKey } = event;
    if ((key === 'Enter' || key === 'Tab') && !shiftKey) choose(activeIndex);
    else if (key === 'ArrowDown') activate((activeIndex + 1) % matches.length);
    else if (key === 'ArrowUp') activate((activeIndex + matches.length - 1) % matches.length);
    else if (key === 'Escape') dismiss();
    else return false;
    event.preventDefault();
    return true;
  }

  const menuProps: SlashCommandMenuProps = {
    id,
    title: t('messages.slash.title'),
    hint: t('messages.slash.hint'),
    items: matches.map(({ name, description, hint }) => ({
      key: name,
      label: `/${name}`,
      description,
      badge: hint,
      highlightIndices: findMatchIndices(name, query ?? '')?.map((position) => position + 1),
    })),
    activeIndex,
    onHoverItem: activate,
    onSelectItem: choose,
  };
  /** For the text area, so that a screen reader follows the list. */
  const inputProps = isOpen ? { 'aria-controls': id, 'aria-activedescendant': `${id}-${activeIndex}` } : {};

  return { isOpen, menuProps, inputProps, onKeyDown };
}
