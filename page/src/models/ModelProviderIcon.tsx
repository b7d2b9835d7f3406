import { findModelProvider, type ModelLab } from "@corvane/agent-contracts";

/** A sign of our own for each provider, drawn with the stroke of the studio's other icons. */
const OUTLINES: Readonly<Record<ModelLab, string>> = {
  anthropic: "M4 20 12 4l8 16M7.5 14h9",
  deepseek: "M3 13c3-5 7-5 9-1s6 4 9-1M3 18c3-3 7-3 9 0s6 3 9 0",
  google: "M19 7a8.5 8.5 0 1 0 1.5 5H12",
  openai: "M12 3l7.8 4.5v9L12 21l-7.8-4.5v-9zM12 8v8M8.5 10l7 4M15.5 10l-7 4",
  zai: "M5 5h14L5 19h14",
  xai: "M5 4l14 16M19 4l-5.5 6.3M10.5 13.7 5 20",
  moonshot: "M20 14.5A8.5 8.5 0 1 1 9.5 4a6.8 6.8 0 0 0 10.5 10.5z",
  minimax: "M4 9v6M8 5v14M12 8v8M16 5v14M20 9v6",
  meta: "M4 19v-5h5V9h6V5h5",
};

/** The provider's sign beside a model's name, which says the same to who can't see it. */
export function ModelProviderIcon({ modelId, className }: { modelId: string; className?: string }) {
  const lab = findModelProvider(modelId)?.lab;
  return (
    <svg
      className={className}
      width={24}
      height={24}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
      data-model-lab={lab}
    >
      {lab && <path d={OUTLINES[lab]} />}
    </svg>
  );
}
