import type { CSSProperties } from "react";
import { clamp01 } from "./clamp01.ts";

/** Every device and effect of the rack is a card of this size. */
export const DEVICE_CARD_WIDTH = 280;
export const DEVICE_CARD_HEIGHT = 328;
export const ADD_EFFECT_COLUMN_WIDTH = 84;
export const EFFECT_PRESET_MENU_WIDTH = 108;

export const deviceCardOpacity = (isEnabled: boolean): number => (isEnabled ? 1 : 0.78);

/** A well holds one control, a module a group of them. */
export function wellSurfaceStyle(surface: "well" | "module" = "well"): CSSProperties {
  return {
    background: surface === "module" ? "var(--agent-surface-module)" : "var(--agent-fill-muted)",
    boxShadow: "inset 0 0 0 1px var(--agent-stroke)",
  };
}

/** An instrument's level goes 24 dB either way, and the middle of its control is 0 dB. */
export const levelDbToKnob = (levelDb: number): number => clamp01((levelDb + 24) / 48);
export const knobToLevelDb = (position: number): number => Math.round(clamp01(position) * 48 - 24);
