const CLASS_NAMES = { arm: "rms record", mute: "rms mute", solo: "rms solo" } as const;

/** The look of R, M and S. That one is on is told by its `aria-pressed`. */
export const mixerToggleClassName = (kind: keyof typeof CLASS_NAMES): string => CLASS_NAMES[kind];
