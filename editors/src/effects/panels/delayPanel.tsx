/*
 * Makes the model of the delay's card, whose main knob depends on the settings: a note value while
 * a division is set, a free time otherwise. Most controls come from `effectControls`, while the
 * note value and the time mode are built below because they turn positions into list entries or
 * names. Switching Sync either way also sets the time mode to digital. Switching it off writes
 * null for the division, though the settings are tested for undefined.
 */
import { nearestNoteDivision, syncedDelaySeconds } from "@corvane/playback/host";
import { DELAY_SYNC_DIVISIONS, effectPresetIdsForKind, getEffectPresetParams } from "@corvane/sound-catalog";
import { delayTimeModeFromNumber, delayTimeModeToNumber } from "../../automation/index.ts";
import { DelayDisplay } from "../displays/movement/DelayDisplay.tsx";
import { formatDelayTime, formatPercent } from "../formatRackValue.ts";
import { noteDivisionPosition } from "../rackChoices.ts";
import { withExactEntry } from "../rackControl.ts";
import { positionToValue, valueToPosition } from "../rackNumericSpecs.ts";
import { effectControls, eitherOr } from "./effectControls.ts";
import type { EffectPanelContext, EffectPanelModel, ModeEffectControl, ValueEffectControl } from "./effectPanel.ts";
import { nearestDelayPreset } from "./nearestPreset.ts";

/**
 * Note values are handled as indexes into the list, so this is the upper end of the knob's range.
 */
const LAST_DIVISION = DELAY_SYNC_DIVISIONS.length - 1;

export function delayPanel(context: EffectPanelContext): EffectPanelModel {
  const { tempoBpm } = context;
  const { delay } = context.effects;
  const { change, number, level, toggle, routing } = effectControls(context, "delay");
  // The time in effect, synced or free. The picture draws it, and switching Sync off stores it as
  // `timeSeconds`, so that the free delay carries on from the time last heard instead of jumping
  // to an older stored one.
  const heardSeconds = syncedDelaySeconds(delay, tempoBpm);
  // Made before the model because the picture and the card share them; the picture takes their
  // displayed numbers, not the stored fields.
  const feedback = number({ label: "Feedback", field: "feedback", text: formatPercent });
  const mix = level("wet", delay.route);
  return {
    title: "Delay",
    routing,
    accent: context.effectAccents.delay,
    enabled: delay.enabled,
    onToggle: toggle({ wet: delay.wet || 0.35 }),
    visual: (
      <DelayDisplay
        trackId={context.trackId}
        accentColor={context.effectAccents.delay}
        enabled={delay.enabled}
        feedback={feedback.numericValue!}
        wet={mix.numericValue!}
        timeSeconds={heardSeconds}
        tempoBpm={tempoBpm}
        mode={delay.mode}
        dampingHz={delay.dampingHz}
        stereoOffsetMs={delay.stereoOffsetMs}
        timeMode={delay.timeMode}
      />
    ),
    main: delay.syncDivision
      ? noteValueControl(context)
      : number({ label: "Time", field: "timeSeconds", text: formatDelayTime }),
    controls: [
      feedback,
      number({ label: "Damping", field: "dampingHz", text: (hz) => `${Math.round(hz / 1000)}k` }),
      eitherOr("Mode", ["Stereo", "Ping-Pong"], delay.mode === "pingPong", (isPingPong) =>
        change({ mode: isPingPong ? "pingPong" : "stereo" }),
      ),
      eitherOr("Sync", ["Free", "Sync"], delay.syncDivision !== undefined, (isSynced) =>
        context.applyEffects({
          delay: isSynced
            ? {
                enabled: true,
                syncDivision: nearestNoteDivision(delay.timeSeconds, tempoBpm),
                timeMode: "digital",
              }
            : { enabled: true, timeSeconds: heardSeconds, syncDivision: null, timeMode: "digital" },
        }),
      ),
      timeModeControl(context),
      mix,
    ],
    preset: nearestDelayPreset(delay),
    presets: effectPresetIdsForKind("delay"),
    // `change` puts `enabled: true` ahead of these fields, so choosing a preset also switches on a
    // bypassed delay, unless the preset itself says otherwise.
    onPresetSelect: (name) => change({ ...getEffectPresetParams("delay", name) }),
  };
}

/** The time of a delay that follows the tempo. */
function noteValueControl({ effects, applyEffects, holdControl }: EffectPanelContext): ValueEffectControl {
  const { syncDivision } = effects.delay;
  // An index into the divisions, not a time. The knob's position and the exact entry below are
  // both derived from it.
  const value = noteDivisionPosition(syncDivision);
  // Goes through `holdControl` alone, without the automation binding that `timeModeControl` uses.
  const control = holdControl({
    label: "Time",
    paramKey: "effect.delay.timeSeconds",
    valueLabel: syncDivision ?? "1/4",
    value: valueToPosition(value, 0, LAST_DIVISION),
    onChange(position: number) {
      // A position seldom falls right on a division. An index of 2.4 is rounded to 2; without
      // rounding, the lookup would yield undefined.
      const division = DELAY_SYNC_DIVISIONS[Math.round(positionToValue(position, 0, LAST_DIVISION))];
      applyEffects({ delay: { enabled: true, syncDivision: division } });
    },
  });
  // Typed values are indexes too: the range has to match the one used for the position above, and
  // a step of 1 moves to the neighbouring division.
  return withExactEntry(control, {
    value,
    min: 0,
    max: LAST_DIVISION,
    step: 1,
    defaultValue: noteDivisionPosition("1/4"),
  });
}

/** The only choice that can be automated. To its automation, it is a control with two places. */
function timeModeControl(context: EffectPanelContext): ModeEffectControl {
  const { effects, applyEffects, effectAutomation, bindAutomatableControl } = context;
  // Automation works with numbers, so the mode is carried as one and turned back into a name only
  // when it is applied or shown.
  const stored = delayTimeModeToNumber(effects.delay.timeMode);
  const { displayValue } = effectAutomation("delay", "timeMode", stored);
  // The two-place control is built just for its value, its automation flags and its exact entry;
  // the card gets the dropdown made from them below.
  const { value, automationReadback, automationBlockManualMove, onExactValue } = withExactEntry(
    bindAutomatableControl("delay", "timeMode", stored, {
      label: "Time Mode",
      value: displayValue,
      valueLabel: "",
      // With a range from 0 to 1, position and value are the same number, so no conversion is
      // needed.
      onChange: (position) => applyEffects({ delay: { enabled: true, timeMode: delayTimeModeFromNumber(position) } }),
    }),
    { value: displayValue, min: 0, max: 1, step: 1, defaultValue: 0 },
  );
  // Read from the bound control rather than from the settings, so the dropdown shows the mode that
  // automation has reached.
  const isTape = delayTimeModeFromNumber(value) === "tape";
  return {
    ...eitherOr("Time Mode", ["Digital", "Tape"], isTape, (wantsTape) => onExactValue!(wantsTape ? 1 : 0)),
    automationReadback,
    automationBlockManualMove,
  };
}
