import type { AudioRegion, RegionEdge } from "../../sampler/audioRegions.ts";
import { RegionVoice } from "../../sampler/regionVoice.ts";
import type { SampleBuffer } from "../parts.ts";
import { mostAtOnce } from "../plan/mostAtOnce.ts";
import type { StereoBlock } from "../stereoBlock.ts";

interface RegionNote {
  readonly voice: RegionVoice;
  /** Null once the region has been cut or has ended. */
  region: AudioRegion | null;
  isSounding: boolean;
  /** Frames of the next block that pass before it begins. */
  wait: number;
}

/** Plays the regions of an audio track where the transport comes to them. */
export class RegionPlayer {
  readonly #sampleRate: number;
  readonly #findSample: (bufferId: number) => SampleBuffer | undefined;
  #regions: readonly AudioRegion[] = [];
  #notes: readonly RegionNote[] = [];
  /** The place of the first region that isn't over yet. */
  #first = 0;
  /** Regions that began before this frame were cut, and stay silent. */
  #silentBefore = Number.NEGATIVE_INFINITY;
  #hasJumped = true;

  constructor(sampleRate: number, findSample: (bufferId: number) => SampleBuffer | undefined) {
    this.#sampleRate = sampleRate;
    this.#findSample = findSample;
  }

  /** Changes over to other regions. Returns how many of those that sound go on unchanged, and how many are cut. */
  setRegions(regions: readonly AudioRegion[]): { continued: number; released: number } {
    this.#regions = regions;
    this.#first = 0;
    const result = { continued: 0, released: 0 };
    for (const note of this.#notes) {
      if (!note.region) continue;
      const before = note.region;
      note.region = regions.find((region) => isSameRegion(region, before)) ?? null;
      if (!note.region) note.voice.cut();
      result[note.region ? "continued" : "released"]++;
    }
    // Twice as many as sound together, since one that was cut needs a moment to fade out.
    const most = mostAtOnce(
      Float64Array.from(regions, ({ startFrame }) => startFrame),
      Float64Array.from(regions, ({ endFrame }) => endFrame),
    );
    const missing = 2 * (most + 1) - this.#notes.length;
    if (regions.length > 0 && missing > 0) {
      this.#notes = [...this.#notes, ...Array.from({ length: missing }, () => newRegionNote(this.#sampleRate))];
    }
    return result;
  }

  get count(): number {
    let count = 0;
    for (const { isSounding } of this.#notes) if (isSounding) count++;
    return count;
  }

  /** Ends what sounds, for a transport that stops or jumps. */
  cutAll(): void {
    this.#first = 0;
    this.#silentBefore = Number.NEGATIVE_INFINITY;
    this.#hasJumped = true;
    for (const note of this.#notes) {
      if (note.region) note.voice.cut();
      note.region = null;
    }
  }

  /** Ends what sounds, though the transport goes on. */
  killAll(frame: number): void {
    this.cutAll();
    this.#silentBefore = frame;
  }

  /** Ends all at once, without a fade. */
  clear(): void {
    this.cutAll();
    for (const note of this.#notes) note.isSounding = false;
  }

  /** Adds what is to be heard from a frame of the timeline on. */
  add(block: StereoBlock, from: number, to: number, frame: number): void {
    const end = frame + to - from;
    for (let index = this.#first; index < this.#regions.length; index++) {
      const region = this.#regions[index];
      if (region.startFrame >= end) break;
      if (region.endFrame <= frame) {
        if (index === this.#first) this.#first++;
      } else if (region.startFrame >= this.#silentBefore && !this.#isSounding(region)) {
        this.#start(region, frame);
      }
    }
    this.#hasJumped = false;
    this.addSounding(block, from, to);
  }

  /** Adds only those regions that sound already. */
  addSounding({ left, right }: StereoBlock, from: number, to: number): void {
    for (const note of this.#notes) {
      if (note.isSounding) note.isSounding = note.voice.render(left, right, from + note.wait, to);
      if (!note.isSounding) note.region = null;
      note.wait = 0;
    }
  }

  #isSounding(region: AudioRegion): boolean {
    // Called with every block. A `for … of` loop would leave garbage each time that it ends early.
    for (let index = 0; index < this.#notes.length; index++) if (this.#notes[index].region === region) return true;
    return false;
  }

  /** A recording that isn't there yet is tried again with the next block. */
  #start(region: AudioRegion, frame: number) {
    const buffer = this.#findSample(region.event.bufferId);
    const note = this.#freeNote();
    if (!buffer || !note) return;
    note.region = region;
    note.isSounding = true;
    note.wait = Math.max(0, region.startFrame - frame);
    const isMet = region.startFrame > frame || (region.startFrame === frame && !this.#hasJumped);
    if (isMet) note.voice.start(region, buffer);
    else note.voice.enter(region, buffer, frame);
  }

  #freeNote(): RegionNote | undefined {
    for (const note of this.#notes) if (!note.isSounding) return note;
    return undefined;
  }
}

function newRegionNote(sampleRate: number): RegionNote {
  return { voice: new RegionVoice(sampleRate), region: null, isSounding: false, wait: 0 };
}

function isSameRegion(one: AudioRegion, other: AudioRegion): boolean {
  return (
    one.event.key === other.event.key &&
    one.event.bufferId === other.event.bufferId &&
    one.event.reverse === other.event.reverse &&
    one.event.gain === other.event.gain &&
    one.startFrame === other.startFrame &&
    one.endFrame === other.endFrame &&
    one.sourceSeconds === other.sourceSeconds &&
    one.gainBefore === other.gainBefore &&
    isSameEdge(one.fadeIn, other.fadeIn) &&
    isSameEdge(one.fadeOut, other.fadeOut)
  );
}

function isSameEdge(one: RegionEdge, other: RegionEdge): boolean {
  return one.frames === other.frames && one.shape === other.shape;
}
