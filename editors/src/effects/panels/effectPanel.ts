import type { RackDropdownProps } from "@corvane/page/ui";
import type { TimeEffectRoute, TrackEffectKind, TrackEffectParams, TrackEffectsUpdate } from "@corvane/sound-catalog";
import type { ReactNode } from "react";
import type { RackAutomationBinding } from "../automationBinding/useRackAutomationBinding.ts";
import type { RackControl } from "../rackControl.ts";

/** What the panels of a track's effects are made from. */
export interface EffectPanelContext
  extends Pick<RackAutomationBinding, "effectAutomation" | "bindAutomatableControl" | "holdControl"> {
  readonly trackId: string;
  /** As they sound now, also while one of them is being changed. */
  readonly effects: TrackEffectParams;
  readonly applyEffects: (update: TrackEffectsUpdate) => void;
  readonly effectAccents: Readonly<Record<TrackEffectKind, string>>;
  readonly tempoBpm: number;
}

/** What the card of one effect shows, and what each of its gestures changes. */
export interface EffectPanelModel {
  readonly title: string;
  /** Only effects that may sound on the shared bus have one. */
  readonly routing?: { readonly route: TimeEffectRoute; readonly onRouteChange: (route: TimeEffectRoute) => void };
  readonly accent: string;
  readonly enabled: boolean;
  /** Whether a bypassed effect says so. */
  readonly showStatusLabel?: boolean;
  readonly onToggle: () => void;
  readonly visual: ReactNode;
  /** Stands before the others. */
  readonly main?: EffectControl;
  readonly controls: readonly EffectControl[];
  readonly preset: string;
  readonly presets: readonly string[];
  readonly onPresetSelect: (name: string) => void;
}

export type EffectControl = ValueEffectControl | ModeEffectControl;

export interface ValueEffectControl extends RackControl {
  readonly kind?: undefined;
  readonly automationReadback?: boolean;
  readonly automationBlockManualMove?: boolean;
}

/** One of several, each with a number of its own. */
export interface ModeEffectControl extends Pick<RackDropdownProps<number>, "label" | "value" | "options" | "onChange"> {
  readonly kind: "mode";
  readonly automationReadback?: boolean;
  readonly automationBlockManualMove?: boolean;
}
