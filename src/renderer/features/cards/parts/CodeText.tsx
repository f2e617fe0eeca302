import { showDirectionSigns } from '../../../../common/direction-signs.ts';
import { limitAccents } from '../../../base/values/text.ts';
import card from './card.module.css';

/** A tool's or an error's own words, as they are. */
export function CodeText({ label, children }: { label?: string; children: string }) {
  return (
    <div>
      {label && <p className={card.caption}>{label}</p>}
      <pre className={card.code}>{limitAccents(showDirectionSigns(children))}</pre>
    </div>
  );
}
