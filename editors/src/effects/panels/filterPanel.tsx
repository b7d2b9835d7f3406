/*
 * Turns the filter's settings into the model of its card. The controls for cutoff and Q are built
 * once and used twice: the display takes their numbers and handlers for its own dragging, and the
 * card shows them as controls. A drag in the display therefore takes the same path as a turn of
 * the control. The remaining edits go through the change function of the same helper, and the
 * preset name is worked out from the current settings.
 */
import { formatFrequency } from "@corvane/page/ui";
import { effectPresetIdsForKind, getEffectPresetParams } from "@corvane/sound-catalog";
import { FilterDisplay } from "../displays/response/FilterDisplay.tsx";
import { FILTER_MODE_OPTIONS, filterModeFromPosition, filterModePosition } from "../rackChoices.ts";
import { getRackNumericSpec } from "../rackNumericSpecs.ts";
import { effectControls, eitherOr } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel, ValueEffectControl } from "./effectPanel.ts";
import { nearestFilterPreset } from "./nearestPreset.ts";

/**
 * The control deals in positions, so the options are translated by the same function as the
 * current value; otherwise none of them would match it.
 */
const MODE_OPTIONS = FILTER_MODE_OPTIONS.map(({ value, label }) => ({ value: filterModePosition(value), label }));

export function filterPanel(context: EffectPanelContext): EffectPanelModel {
  const { filter } = context.effects;
  const { change, number, level, toggle } = effectControls(context, "filter");
  // A mix of 0 is replaced by 1, while 0.4 stays 0.4. It goes along with a cutoff edit, the toggle
  // and a preset, which could not be heard at a mix of 0.
  const audible = { mix: filter.mix || 1 };
  const cutoff = number({
    label: "Cutoff",
    field: "cutoffHz",
    text: formatFrequency,
    // Turning the cutoff also switches a bypassed filter on, in the same edit as the new
    // frequency.
    fieldsOf: (cutoffHz) => ({ enabled: true, cutoffHz, ...audible }),
  });
  const q = number({ label: "Q", field: "q", text: (value) => value.toFixed(1) });
  return {
    title: "Filter",
    accent: context.effectAccents.filter,
    enabled: filter.enabled,
    onToggle: toggle(audible),
    visual: (
      <FilterDisplay
        trackId={context.trackId}
        accentColor={context.effectAccents.filter}
        enabled={filter.enabled}
        mode={filter.mode}
        slopeDbOct={filter.slopeDbOct}
        cutoffHz={cutoff.numericValue!}
        q={q.numericValue!}
        onCutoffChange={cutoff.onChange}
        onQChange={q.onChange}
        {...dragHandlers("Cutoff", cutoff)}
        {...dragHandlers("Q", q)}
        onReset={() =>
          context.applyEffects({
            filter: {
              cutoffHz: getRackNumericSpec("effect.filter.cutoffHz").defaultValue,
              q: getRackNumericSpec("effect.filter.q").defaultValue,
            },
          })
        }
      />
    ),
    main: cutoff,
    controls: [
      q,
      level("mix"),
      {
        kind: "mode",
        label: "Mode",
        value: filterModePosition(filter.mode),
        options: MODE_OPTIONS,
        // The way back from a position to the mode that is stored.
        onChange: (position) => change({ mode: filterModeFromPosition(position) }),
      },
      eitherOr("Slope", ["12 dB", "24 dB"], filter.slopeDbOct === 24, (isSteep) =>
        change({ slopeDbOct: isSteep ? 24 : 12 }),
      ),
    ],
    preset: nearestFilterPreset(filter),
    presets: effectPresetIdsForKind("filter"),
    // The mix comes last in the spread, so it wins over one that the preset may bring.
    onPresetSelect: (name) => change({ ...getEffectPresetParams("filter", name), ...audible }),
  };
}

type DragHandlers<Name extends string> = {
  readonly [Key in `on${Name}Drag${"Start" | "End"}`]: (at: number) => void;
} & {
  readonly [Key in `on${Name}DragCancel`]: () => void;
};

/**
 * With "Q" this gives onQDragStart, onQDragEnd and onQDragCancel. Computed keys lose their exact
 * names in the type, hence the cast.
 */
const dragHandlers = <Name extends string>(name: Name, control: ValueEffectControl) =>
  ({
    [`on${name}DragStart`]: control.onDragStart,
    [`on${name}DragEnd`]: control.onDragEnd,
    [`on${name}DragCancel`]: control.onDragCancel,
  }) as DragHandlers<Name>;
