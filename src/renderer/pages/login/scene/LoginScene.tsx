/*
 * Draws the login page's scene: the brand, some words, and a stage on which three skill buttons
 * are joined to a core by curved beams. Pressing a button changes `pressed`, which marks that
 * skill's beam as active and the button as pressed. The motion hook is given the section and the
 * stage as elements; its two flags go back onto the section as data attributes.
 */
import { Palette, Scale, Workflow } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { APP_ICON_URL } from '../../../base/platform/asset-url.ts';
import styles from './LoginScene.module.css';
import { useLoginSceneMotion } from './use-scene-motion.ts';

/** `beam` leads from the skill's button to the core, in the hundredths of the stage. */
const SKILLS = [
  { name: 'taste', Icon: Palette, beam: 'M18 22Q24 52 50 56' },
  { name: 'judgment', Icon: Scale, beam: 'M80 14Q76 46 50 56' },
  { name: 'process', Icon: Workflow, beam: 'M80 90Q70 62 50 56' },
];

/**
 * Beams and buttons are both drawn from `SKILLS`, and a skill's name is part of its two
 * translation keys, so a new entry needs both texts. The SVG stretches without keeping its
 * proportions: `M18 22` starts at 18% of its width and 22% of its height, however wide it is. The
 * rings are flattened, so radius 44 is 30.8 high.
 */
export function LoginScene() {
  const { t } = useTranslation();
  // State instead of a ref: setting it renders again, and the hook then gets the elements in place
  // of null and can attach to them.
  const [scene, setScene] = useState<HTMLElement | null>(null);
  const [stage, setStage] = useState<HTMLElement | null>(null);
  const { reduced, stopped } = useLoginSceneMotion(scene, stage);
  // One skill is pressed at any time; pressing it again does not release it.
  const [pressed, setPressed] = useState('taste');

  return (
    <section ref={setScene} className={styles.scene} data-own-motion data-reduced={reduced} data-stopped={stopped}>
      <p className={styles.brand}>
        <img src={APP_ICON_URL} alt="" width={24} height={24} />
        {t('login.brand')}
      </p>
      <div className={styles.words}>
        <h2>
          {t('login.rezu.headline')} <span>{t('login.rezu.headlineEnd')}</span>
        </h2>
        <p>{t('login.rezu.description')}</p>
        <p>{t('login.rezu.descriptionEnd')}</p>
      </div>
      <fieldset ref={setStage} className={styles.stage} dir="ltr" aria-label={t('login.rezu.sceneLabel')}>
        <svg viewBox="0 0 100 100" preserveAspectRatio="none" aria-hidden>
          {[44, 32, 20].map((radius) => (
            <ellipse key={radius} className={styles.ring} cx="50" cy="58" rx={radius} ry={radius * 0.7} />
          ))}
          {SKILLS.map(({ name, beam }) => (
            <path key={name} className={styles.beam} d={beam} data-active={name === pressed} />
          ))}
        </svg>
        <span className={styles.orbitPoint} />
        <div className={styles.core}>
          <span className={styles.dot} />
          {t('login.rezu.secondSelf')}
        </div>
        {SKILLS.map(({ name, Icon }) => (
          <button
            key={name}
            type="button"
            className={styles.skill}
            data-skill={name}
            aria-pressed={name === pressed}
            onClick={() => setPressed(name)}
          >
            <Icon size={18} aria-hidden />
            <span dir="auto">
              {t(`login.rezu.${name}`)}
              <small>{t(`login.rezu.${name}Detail`)}</small>
            </span>
          </button>
        ))}
      </fieldset>
      <footer className={styles.closing}>
        <span>{t('login.rezu.sceneCaption')}</span>
        <span>{t('login.rezu.reuse')}</span>
      </footer>
    </section>
  );
}
