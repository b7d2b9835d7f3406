import {
  buildEffectLayoutTable,
  DEFAULT_RACK_KINDS,
  EFFECT_KIND_NUMBERS,
  EFFECT_LAYOUT_KIND_COUNT,
  type EffectLayoutTable,
  effectDelayFrames,
  effectStateSize,
} from "./effectLayout.ts";

// Both checks run before the first sound of a page and not again once they have passed.
let ownTablesPassed = false;
let hostTablePassed = false;

/** Fails when the tables of this side contradict one another. */
export function assertEffectLayoutTables(sampleRate: number): void {
  if (ownTablesPassed) return;
  const { stateSizes } = buildEffectLayoutTable(sampleRate);
  for (const kind of Object.values(EFFECT_KIND_NUMBERS)) {
    if (kind <= EFFECT_LAYOUT_KIND_COUNT && stateSizes[kind - 1] !== effectStateSize(kind)) {
      throw new Error(`effect layout table drift for kind ${kind}`);
    }
    const frames = effectDelayFrames(kind, sampleRate);
    if (!Number.isFinite(frames) || frames < 0) throw new Error(`invalid delay frames for kind ${kind}`);
  }
  if (DEFAULT_RACK_KINDS.length !== EFFECT_LAYOUT_KIND_COUNT) {
    throw new Error(`DEFAULT_RACK_KINDS must have ${EFFECT_LAYOUT_KIND_COUNT} entries`);
  }
  ownTablesPassed = true;
}

/** Fails when the host would lay out an effect otherwise than this side at the device's rate. */
export function checkHostEffectLayout(host: EffectLayoutTable, deviceRate: number): void {
  if (hostTablePassed) return;
  if (Math.min(host.stateSizes.length, host.delayFrames.length) < EFFECT_LAYOUT_KIND_COUNT) {
    throw new Error("sidecar effect layout tables must include kinds 1-8");
  }
  if (host.sampleRate !== deviceRate) {
    throw new Error(`sidecar effect layout sample rate ${host.sampleRate} does not match device rate ${deviceRate}`);
  }
  const own = buildEffectLayoutTable(deviceRate);
  for (let index = 0; index < EFFECT_LAYOUT_KIND_COUNT; index++) {
    const kind = index + 1;
    compare(`effect state size mismatch for kind ${kind}`, own.stateSizes[index], host.stateSizes[index]);
    compare(
      `effect delay frames mismatch for kind ${kind} @ ${deviceRate}Hz`,
      own.delayFrames[index],
      host.delayFrames[index],
    );
  }
  hostTablePassed = true;
}

function compare(problem: string, own: number, host = -1) {
  if (own !== host) throw new Error(`${problem}: page=${own} sidecar=${host}`);
}
