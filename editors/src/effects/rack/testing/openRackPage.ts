import { join } from "node:path";
import type { SidecarTrackDiagnostics } from "@corvane/agent";
import { buildStorePages } from "@corvane/page/testing";
import type { EngineProjectSnapshot } from "@corvane/project-ops";
import type { AutomationTarget, TrackEffects, TrackEffectsUpdate } from "@corvane/sound-catalog";
import type { Page } from "playwright-core";

/** What the page lets a test do. */
export interface RackProbe {
  open(snapshot: EngineProjectSnapshot): Promise<void>;
  selectTrack(trackId: string): void;
  undo(): Promise<unknown>;
  editEffects(trackId: string, update: TrackEffectsUpdate): Promise<unknown>;
  effects(trackId: string): TrackEffects | undefined;
  /** Lets the hand's movements be recorded; an instrument's are those of a synthesizer. */
  writeAutomation(target: AutomationTarget): void;
  readonly transport: { setState(state: { isPlaying: boolean; playheadPosition: number }): void };
  setSound(sound: SidecarTrackDiagnostics | undefined): void;
}

export interface RackPages {
  /** Each over the same store. */
  open(options?: { readonly theme?: string; readonly width?: number; readonly height?: number }): Promise<Page>;
  close(): Promise<void>;
}

/** The device view in the machine's browser, over the real project store. */
export async function openRackPages(): Promise<RackPages> {
  const pages = await buildStorePages(join(import.meta.dirname, "rackPage"));
  return {
    async open({ theme = "studio", width = 1440, height = 900 } = {}) {
      const page = await pages.open({ address: `#${theme}`, viewport: { width, height } });
      await page.getByTestId("detail-empty-device").waitFor();
      return page;
    },
    close: pages.close,
  };
}
