export interface SkillInfo {
  /** The key by which a skill is addressed. */
  name: string;
  description: string;
  /** The skill's folder or its SKILL.md. */
  location: string;
  source: 'builtin' | 'custom' | 'extension';
  /** A built-in skill that is active in every conversation unless it is switched off there. */
  is_auto_inject: boolean;
  name_i18n?: Record<string, string>;
}
