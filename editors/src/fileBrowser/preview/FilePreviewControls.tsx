/*
 * Draws the two preview switches and the volume slider. It keeps no state of its own: the values
 * come from the preferences in the preview object, and a change goes back through that object's
 * setters.
 */
import { FILE_BROWSER_PREVIEW_GAIN_MAX_DB, FILE_BROWSER_PREVIEW_GAIN_MIN_DB } from "@corvane/agent";
import { Icon, IconButton, RangeSlider } from "@corvane/page/ui";
import { formatPreviewGainDb, isPreviewMuted } from "./previewGain.ts";
import type { FilePreview } from "./useFilePreview.ts";

/**
 * The formatted volume carries a plain hyphen, which is swapped for a real minus sign on screen:
 * "-6" becomes "−6", while "+3" stays as it is.
 */
export function FilePreviewControls({ preview }: { readonly preview: FilePreview }) {
  // gainDb stays in decibels here. The slider moves in steps of 0.5 but the text is rounded to
  // whole numbers, so -6 and -6.5 both read "−6".
  const { autoPreview, loop, gainDb } = preview.prefs;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form.
    <div role="group" aria-label="Preview" className="file-browser-preview" data-testid="file-browser-preview-controls">
      <IconButton
        icon="headphones"
        label="Auto-preview"
        size="toolbar"
        aria-pressed={autoPreview}
        data-testid="file-browser-auto-preview"
        onClick={() => preview.setAutoPreview(!autoPreview)}
      />
      <IconButton
        icon="repeat"
        label="Loop preview"
        size="toolbar"
        aria-pressed={loop}
        data-testid="file-browser-preview-loop"
        onClick={() => preview.setLoop(!loop)}
      />
      <div className="file-browser-volume" data-testid="file-browser-preview-volume">
        <Icon name={isPreviewMuted(gainDb) ? "volume-x" : "volume-1"} size={14} />
        <RangeSlider
          label="Preview volume"
          min={FILE_BROWSER_PREVIEW_GAIN_MIN_DB}
          max={FILE_BROWSER_PREVIEW_GAIN_MAX_DB}
          step={0.5}
          value={gainDb}
          onChange={preview.setGainDb}
        />
        <span className="num label">{formatPreviewGainDb(gainDb).replace("-", "−")}</span>
      </div>
    </div>
  );
}
