/*
 * Draws the card of one effect in the rack. It joins the rack's props with the effect's automation
 * binding and the tempo, has the panel model for the kind built from them, and spreads that model
 * into the card. The routing is split off because it becomes a menu in the header.
 */
import { compositionStore } from "@corvane/page/appState";
import type { DeviceKind, TrackEffectKind, TrackEffectParams, TrackEffectsUpdate } from "@corvane/sound-catalog";
import { memo } from "react";
import { useRackAutomationBinding } from "../automationBinding/useRackAutomationBinding.ts";
import { type CardDragHandle, EffectCard } from "../cards/EffectCard.tsx";
import { EffectRoutingMenu } from "../cards/EffectRoutingMenu.tsx";
import { effectPanelFor } from "../panels/effectPanelFor.ts";

const DEFAULT_TEMPO_BPM = 120;

interface RackCardProps {
  readonly kind: TrackEffectKind;
  readonly trackId: string;
  readonly effects: TrackEffectParams;
  readonly insertOrder: readonly TrackEffectKind[];
  readonly deviceKind: DeviceKind;
  readonly applyEffects: (update: TrackEffectsUpdate) => void;
  readonly effectAccents: Readonly<Record<TrackEffectKind, string>>;
  /**
   * Left out for the copy that is dragged, which then has no way to be removed.
   */
  readonly onRemove?: (removal: EffectRemoval) => void;
  readonly dragHandle?: CardDragHandle;
}

export interface EffectRemoval {
  readonly kind: TrackEffectKind;
  readonly title: string;
}

/** Follows the automation of its own effect, so that the playhead redraws no card beside it. */
export const RackCard = memo(({ kind, onRemove, dragHandle, ...rack }: RackCardProps) => {
  const automation = useRackAutomationBinding(rack.trackId, rack.insertOrder, rack.deviceKind, kind);
  // Selects just the tempo, so other changes to the settings do not redraw the card. A tempo of 0
  // counts as missing and becomes 120.
  const tempoBpm = compositionStore((state) => state.activeCompositionSettings.tempo) || DEFAULT_TEMPO_BPM;
  // The binding is spread after the rack's props, so what both of them hold is taken from the
  // binding.
  const { routing, ...panel } = effectPanelFor(kind, { ...rack, ...automation, tempoBpm });
  return (
    <EffectCard
      {...panel}
      headerMenu={routing && <EffectRoutingMenu {...routing} />}
      onRemove={onRemove && (() => onRemove({ kind, title: panel.title }))}
      dragHandle={dragHandle}
    />
  );
});
