import type { EffectCore } from "../effectCore.ts";
import type { DescriptorOf } from "../effectKind.ts";

/** Only looks: its sound goes on as it came, and its spectrum is taken where every effect's is. */
export class SpectrumEffect implements EffectCore<DescriptorOf<"spectrum">> {
  readonly latencyFrames = 0;
  readonly tailFrames = 0;
  configure(): void {}
  process(): void {}
  clear(): void {}
}
