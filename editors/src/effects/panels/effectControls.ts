// The controls of an effect's card, and what they have in common.
import { clamp01 } from "@corvane/page/ui";
import {
  effectMixParamForRoute,
  FX_PARAM_SPECS,
  type TimeEffectRoute,
  type TrackEffectKind,
  type TrackEffectKnob,
  type TrackEffectParams,
} from "@corvane/sound-catalog";
import { formatPercent } from "../formatRackValue.ts";
import { withExactEntry } from "../rackControl.ts";
import { effectParamKey, getRackNumericSpec, positionToValue, valueToPosition } from "../rackNumericSpecs.ts";
import type { EffectPanelContext, ModeEffectControl, ValueEffectControl } from "./effectPanel.ts";

const AUTOMATED_KEYS: ReadonlySet<string> = new Set(FX_PARAM_SPECS.map(({ targetId }) => targetId));

interface NumberControl<Kind extends TrackEffectKind> {
  readonly label: string;
  readonly field: TrackEffectKnob<Kind>;
  readonly text: (value: number) => string;
  /** What a new value changes, where that is more or less than its own field. */
  readonly fieldsOf?: (value: number) => Partial<TrackEffectParams[Kind]>;
  /** What automation calls it, where that isn't the field's name. */
  readonly param?: string;
}

/** For the panel of one effect of the rack. */
export function effectControls<Kind extends TrackEffectKind>(context: EffectPanelContext, kind: Kind) {
  type Params = TrackEffectParams[Kind];
  const settings = context.effects[kind];
  const put = (fields: object) => context.applyEffects({ [kind]: fields });
  /** Who turns at an effect wants to hear it. */
  const change = (fields: Partial<Params>) => put({ enabled: true, ...fields });

  function number({ label, field, text, fieldsOf, param = field }: NumberControl<Kind>): ValueEffectControl {
    const stored = settings[field] as number;
    const paramKey = effectParamKey(kind, param);
    const spec = getRackNumericSpec(paramKey);
    const { toUiValue = (value: number) => valueToPosition(value, spec.min, spec.max) } = spec;
    const { fromUiValue = (position: number) => positionToValue(position, spec.min, spec.max) } = spec;
    const control = (value: number): ValueEffectControl => ({
      label,
      paramKey,
      value: toUiValue(value),
      valueLabel: text(value),
      onChange(position) {
        const next = fromUiValue(position);
        if (fieldsOf) put(fieldsOf(next));
        else change({ [field]: next } as Partial<Params>);
      },
    });
    // The limiter guards what leaves the track: nothing but a hand moves it.
    if (kind === "limiter" || !AUTOMATED_KEYS.has(paramKey)) return context.holdControl(control(stored));

    const { displayValue } = context.effectAutomation(kind, param, stored);
    const plain = control(displayValue);
    const bound = context.bindAutomatableControl(kind, param, stored, plain);
    // A movement that is being recorded is ahead of both the settings and the lane.
    const value = bound.value === plain.value ? displayValue : fromUiValue(bound.value);
    return withExactEntry({ ...bound, valueLabel: text(value) }, { ...spec, value });
  }

  return {
    change,
    number,

    /** How much of the effect is heard. Turned down to nothing, it stays on. */
    level(field: TrackEffectKnob<Kind>, route?: TimeEffectRoute): ValueEffectControl {
      return number({
        label: effectLevelLabel(route),
        field,
        param: route ? effectMixParamForRoute(route) : field,
        text: formatPercent,
        fieldsOf: (level) => ({ enabled: level > 0 || settings.enabled, [field]: clamp01(level) }) as Partial<Params>,
      });
    },

    /** `audible` are the fields without which nothing would be heard once it is on. */
    toggle(audible: Partial<Params> = {}) {
      return () => put(settings.enabled ? { enabled: false } : { enabled: true, ...audible });
    },

    routing:
      "route" in settings
        ? {
            route: settings.route,
            onRouteChange: (route: TimeEffectRoute) => put({ enabled: true, route }),
          }
        : undefined,
  };
}

export const effectLevelLabel = (route: TimeEffectRoute | undefined): string => (route === "send" ? "Send" : "Mix");

/** A choice of two, of which the second is the one that can be on. */
export const eitherOr = (
  label: string,
  [first, second]: readonly [string, string],
  isSecond: boolean,
  onChange: (isSecond: boolean) => void,
): ModeEffectControl => ({
  kind: "mode",
  label,
  value: isSecond ? 1 : 0,
  options: [
    { value: 0, label: first },
    { value: 1, label: second },
  ],
  onChange: (value) => onChange(value >= 0.5),
});
