import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";

/** An effect that leaves the sound as it is. Its spectrum is taken by a `SpectrumTap`, as that of every effect. */
export class SpectrumEffect implements EffectCore<DescriptorOf<"spectrum">> {
  readonly latencyFrames = 0;
  readonly tailFrames = 0;
  configure(): void {}
  process(): void {}
  clear(): void {}
}
