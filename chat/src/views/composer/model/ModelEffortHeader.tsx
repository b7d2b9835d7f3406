/**
 * Shows a title with an optional subtitle and line, in a live region that has screen readers
 * announce changes politely.
 */
interface ModelEffortHeaderProps {
  readonly title: string;
  readonly subtitle?: string;
  readonly line?: string;
}

export function ModelEffortHeader({ title, subtitle, line }: ModelEffortHeaderProps) {
  return (
    <div className="model-header" aria-live="polite">
      <strong>{title}</strong>
      {subtitle && <p>{subtitle}</p>}
      {line && <p className="label">{line}</p>}
    </div>
  );
}
