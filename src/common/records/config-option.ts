export interface ConfigOptionChoice {
  value: string;
  name: string;
  description?: string;
}

/** A setting of a running agent, such as its mode, model or thought level. */
export interface ConfigOption {
  id: string;
  name: string;
  description?: string;
  /** "mode", "model", "thought_level", or a word of the agent's own. */
  category?: string;
  type: 'select';
  current_value: string;
  options: ConfigOptionChoice[];
}

export interface ConfigOptionList {
  config_options: ConfigOption[];
}

export interface ConfigOptionAnswer extends ConfigOptionList {
  /** "observed": the agent's own state shows the value. "command_ack": delivered, but not confirmed. */
  confirmation: 'observed' | 'pending_next_turn' | 'command_ack';
}
