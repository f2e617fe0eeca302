/*
 * Lets the person search and browse the skill market and open an item in a side panel. A list
 * object made for this tab holds the source, query, items, cursor and errors; its load and choose
 * functions are the way to change them. The component keeps for itself the text being typed and
 * the opened item. Typing alone asks for nothing: Enter, an emptied field, another source or the
 * buttons do.
 */
import { Download, RefreshCw, Star, Store } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { MARKET_SOURCES, type MarketSkill } from '../../../../common/records/skill-market.ts';
import { Button } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { useStore } from '../../../base/react/store.ts';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { KestSearchInput } from '../../../base/widgets/KestSearchInput.tsx';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { EmptyState, LoadingState } from '../../../base/widgets/states.tsx';
import { MarketAvatar } from '../parts/MarketAvatar.tsx';
import parts from '../parts/parts.module.css';
import { MarketDetailPanel } from './MarketDetailPanel.tsx';
import { MarketFailure } from './MarketFailure.tsx';
import styles from './market.module.css';
import { createMarketList, keyOf, SOURCE_LABELS } from './market-list.ts';

export function SkillMarketTab() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // The initializer runs once for a mounted tab, so the store and its functions stay the same
  // between renders. Creating the list directly in the body would lose its state and, through the
  // changed load, start the effect again and again.
  const [{ store, load, choose }] = useState(() => createMarketList());
  const { source, query, items, cursor, isLoading, error } = useStore(store);
  // The raw text of the field, which may differ from the query in use until Enter is pressed.
  const [typed, setTyped] = useState('');
  // Holds the item itself and not its key, so the panel stays open when a new search replaces the
  // items.
  const [selected, setSelected] = useState<MarketSkill>();
  useEffect(() => void load(), [load]);

  // Compares the trimmed text with the current query, so pressing Enter again or adding spaces
  // asks for nothing new. Typing " pdf " passes on "pdf", while the field keeps its spaces.
  function search(text: string): void {
    setTyped(text);
    if (text.trim() !== query) void choose({ query: text.trim() });
  }

  // Items, an error and the loading state can appear together, so a failure does not hide items
  // still in the store. The unconfigured error gets a plain notice without a retry. The empty text
  // needs loading, error and items all to be absent. Loading more passes the cursor, whereas
  // refresh and retry call load without one.
  return (
    <div className={parts.stack}>
      <header className={styles.header}>
        <Store size={18} aria-hidden />
        <h2>{t('settings.skillCenter.market')}</h2>
        <Button onClick={() => void navigate('/skills')}>{t('settings.skillCenter.viewMine')}</Button>
      </header>
      <div className={parts.toolbar}>
        <KestSearchInput
          className={parts.grow}
          value={typed}
          placeholder={t('settings.skillCenter.searchSkills')}
          inputProps={{
            maxLength: 200,
            enterKeyHint: 'search',
            // Searches for the typed text, which the change handler below has only stored. That
            // handler searches by itself when the field becomes empty, so clearing it restores the
            // unfiltered list without Enter.
            onKeyDown: ({ key }) => key === 'Enter' && search(typed),
          }}
          onChange={(text) => (text === '' ? search('') : setTyped(text))}
        />
        <KestSelect
          style={{ inlineSize: 150 }}
          aria-label={t('settings.skillCenter.source')}
          value={source}
          options={MARKET_SOURCES.map((value) => ({ value, label: SOURCE_LABELS[value] }))}
          onChange={(chosen) => void choose({ source: chosen })}
        />
        <IconButton
          icon={RefreshCw}
          label={t('settings.skillCenter.refresh')}
          disabled={isLoading}
          onClick={() => void load()}
        />
      </div>
      {error === 'unconfigured' && <EmptyState icon={Store} text={t('settings.skillCenter.errors.unconfigured')} />}
      {error && error !== 'unconfigured' && <MarketFailure code={error} onRetry={load} />}
      <ul className={parts.grid}>
        {items.map((item) => (
          <MarketCard key={keyOf(item)} item={item} onOpen={() => setSelected(item)} />
        ))}
      </ul>
      {isLoading && <LoadingState />}
      {!isLoading && !error && items.length === 0 && <EmptyState text={t('settings.skillCenter.empty')} />}
      {!isLoading && cursor && <Button onClick={() => void load(cursor)}>{t('settings.skillCenter.loadMore')}</Button>}
      {selected && <MarketDetailPanel item={selected} onClose={() => setSelected(undefined)} />}
    </div>
  );
}

/**
 * The details button is what opens the item; the card itself takes no clicks. A missing version
 * leaves out its part of the line, and tags after the third are not shown.
 */
function MarketCard({ item, onOpen }: { item: MarketSkill; onOpen(): void }) {
  const { t, i18n } = useTranslation();
  // The default turns an undefined count into 0. In English, 1234 becomes 1.2K.
  const compact = (count = 0) => formatNumber(count, i18n.language, { notation: 'compact', maximumFractionDigits: 1 });
  return (
    <li className={parts.card} aria-label={item.name}>
      <div className={parts.line}>
        <MarketAvatar name={item.name} iconUrl={item.iconUrl} />
        <div className={parts.grow}>
          <EllipsisText className={parts.name}>{item.name}</EllipsisText>
          <EllipsisText className={parts.hint}>
            {SOURCE_LABELS[item.source]}
            {item.version && ` · v${item.version}`}
          </EllipsisText>
        </div>
      </div>
      <p className={parts.description} title={item.summary} dir="auto">
        {item.summary}
      </p>
      <div className={styles.tags}>
        <Badge tone={item.verified ? 'success' : undefined}>
          {t(item.verified ? 'settings.skillCenter.sourceVerified' : 'settings.skillCenter.unreviewed')}
        </Badge>
        <EllipsisText className={parts.hint} dir="auto">
          {item.tags.slice(0, 3).map((tag) => `#${tag} `)}
        </EllipsisText>
      </div>
      <div className={styles.figures}>
        <span title={t('settings.skillCenter.downloads')}>
          <Download size={14} aria-hidden /> {compact(item.downloads)}
        </span>
        <span title={t('settings.skillCenter.stars')}>
          <Star size={14} aria-hidden /> {compact(item.stars)}
        </span>
        <Button size="small" onClick={onOpen}>
          {t('settings.skillCenter.details')}
        </Button>
      </div>
    </li>
  );
}
