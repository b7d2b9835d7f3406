/*
 * Lists changed settings group by group. A group that was added or removed as a whole shows single
 * values, while an edited one shows its first fields as before and after and folds the others
 * away. FieldDiffList sorts the fields by size: short ones and automation-like points with a time
 * label share a compact grid, and long texts get a row of their own in full.
 */
import type { FieldDiff, FieldGroup } from "../model/fieldGroups.ts";

const SHORT_FIELD_MAX_CHARS = 40;
const FIRST_FIELDS = 8;

interface FieldGroupListProps {
  readonly fieldGroups: readonly FieldGroup[];
  /** What stands above the list already. */
  readonly parentTitle: string;
}

export function FieldGroupList({ fieldGroups, parentTitle }: FieldGroupListProps) {
  return fieldGroups.map(({ reference, title, status, fields }) => {
    // False when the title already stands above the list. The aria-label still names the group in
    // that case.
    const heading = title !== parentTitle && <b>{title}</b>;
    if (status) {
      return (
        <section key={reference} className="field-group" aria-label={`${title} ${status}`}>
          <p>
            {heading} <span>{status === "added" ? "Added" : "Removed"}</span>
          </p>
          {fields.length > 0 && <FieldDiffGrid fields={fields} valueOnly />}
        </section>
      );
    }
    // With 11 fields, 8 are shown and the summary says "3 more settings". With 8 or fewer there is
    // no fold.
    const more = fields.slice(FIRST_FIELDS);
    return (
      <section key={reference} className="field-group" aria-label={`${title} changes`}>
        {heading && <p>{heading}</p>}
        <FieldDiffList fields={fields.slice(0, FIRST_FIELDS)} />
        {more.length > 0 && (
          <details>
            <summary>{more.length} more settings</summary>
            <FieldDiffList fields={more} />
          </details>
        )}
      </section>
    );
  });
}

export function FieldDiffList({ fields }: { readonly fields: readonly FieldDiff[] }) {
  // Each point becomes a cell of its own. Its path joins the field's path and the time, and serves
  // as the React key, so two points of one field must not share a time label.
  const points = fields.flatMap(({ path, pointDiffs = [] }) =>
    pointDiffs.map(({ timeLabel, ...texts }) => ({ path: `${path}:${timeLabel}`, label: timeLabel, ...texts })),
  );
  // A field that has pointDiffs is shown through its points alone, without a row for the whole.
  const whole = fields.filter(({ pointDiffs }) => !pointDiffs);
  // Points go into the grid whatever their length, after the short fields.
  const cells = [...whole.filter(isShortField), ...points];
  const long = whole.filter((field) => !isShortField(field));
  return (
    <>
      {cells.length > 0 && <FieldDiffGrid fields={cells} />}
      {long.map((field) => (
        <dl key={field.path}>
          <FieldDiffRow field={field} />
        </dl>
      ))}
    </>
  );
}

/**
 * Both sides have to fit: 40 characters still count as short, but 41 on either side, or a line
 * break, move the field out of the grid.
 */
const isShortField = ({ before, after }: FieldDiff): boolean =>
  [before, after].every((text) => text.length <= SHORT_FIELD_MAX_CHARS && !/[\r\n]/.test(text));

function FieldDiffGrid({ fields, valueOnly = false }: { fields: readonly FieldDiff[]; valueOnly?: boolean }) {
  return (
    <dl className="field-grid">
      {fields.map((field) => (
        <FieldDiffRow key={field.path} field={field} compact valueOnly={valueOnly} />
      ))}
    </dl>
  );
}

interface FieldDiffRowProps {
  readonly field: FieldDiff;
  readonly compact?: boolean;
  /** There was nothing before. */
  readonly valueOnly?: boolean;
}

function FieldDiffRow({ field: { label, before, after }, compact = false, valueOnly = false }: FieldDiffRowProps) {
  if (valueOnly) {
    return (
      <div className="field-diff">
        <dt>{label}</dt>
        <dd className="cut" title={after}>
          {after}
        </dd>
      </div>
    );
  }
  return (
    <div className="field-diff">
      <dt>{label}</dt>
      <dd className={compact ? "field-sides" : "field-sides long"}>
        <FieldSide name="Before" text={before} isCut={compact} />
        <span aria-hidden="true">→</span>
        <FieldSide name="After" text={after} isCut={compact} />
      </dd>
    </div>
  );
}

/**
 * A cut text keeps its full wording in the title. The arrow between the sides is hidden from
 * screen readers, so the name in front of the text is what tells them apart there.
 */
function FieldSide({ name, text, isCut }: { name: "Before" | "After"; text: string; isCut: boolean }) {
  const Text = name === "After" ? "strong" : "span";
  return (
    <Text className={isCut ? "cut" : undefined} title={isCut ? text : undefined}>
      <span className="studio-unseen">{name}: </span>
      {text}
    </Text>
  );
}
