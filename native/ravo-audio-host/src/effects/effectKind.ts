/*
 * Takes the effect kinds, and the descriptor that belongs to each, from one union.
 */
import type { EffectDescriptor } from "@corvane/agent/audioEngine";

export type EffectKind = EffectDescriptor["kind"];

export type DescriptorOf<Kind extends EffectKind> = Extract<EffectDescriptor, { kind: Kind }>;
