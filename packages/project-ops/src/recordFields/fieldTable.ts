// What each field of a record is, told once: the operations' forms, undo, reviews, copies and conversions all read it.
import { z } from "zod";

/** A field that people and agents change. */
export interface ContentField {
  /** What operations may say of it when they create the record; absent where it can't be given then. */
  readonly create?: z.ZodType;
  /** What they may say of it later. One that accepts null takes the value away. */
  readonly update: z.ZodType;
  /** Fields of one group are compared and taken back together. A field without one stands alone. */
  readonly group?: string;
}

/**
 * Any other field: "identity" says which record it is and where it belongs, "clock" when it was written, and "proposal" is
 * a text that waits for a decision. "own" stays as it is for the record's life.
 */
export type FieldRole = "identity" | "clock" | "proposal" | "own";

/** A record's field that has no line here doesn't compile. */
export type FieldTable<Entity, Content extends ContentField = ContentField> = {
  readonly [Field in keyof Required<Entity>]: FieldRole | Content;
};

export const filledText = z.string().min(1);

/** A value that is always there: the same form whenever it is written. */
export function always<Form extends z.ZodType>(form: Form) {
  return { create: form, update: form };
}

/** A value that can be taken away. */
export function optional<Form extends z.ZodType>(form: Form) {
  return { create: form, update: form.nullable() };
}

type FormName = "create" | "update";
type FormsOf<Table, Name extends FormName> = {
  [Field in keyof Table as Table[Field] extends { readonly [Key in Name]: z.ZodType } ? Field : never]: Extract<
    Table[Field],
    { readonly [Key in Name]: z.ZodType }
  >[Name];
};

/** The shape of what operations may say of a record. */
export function formsOf<const Table extends object, const Name extends FormName>(
  table: Table,
  name: Name,
): FormsOf<Table, Name> {
  const forms = contentOf(table).flatMap(([field, content]) => (content[name] ? [[field, content[name]]] : []));
  return Object.fromEntries(forms) as FormsOf<Table, Name>;
}

type ContentName<Table> = {
  [Field in keyof Table]: Table[Field] extends FieldRole ? never : Field;
}[keyof Table];

export function contentFields<const Table extends object>(table: Table): readonly ContentName<Table>[] {
  return contentOf(table).map(([field]) => field as ContentName<Table>);
}

export function fieldNames<const Table extends object>(table: Table): readonly (keyof Table)[] {
  return Object.keys(table) as (keyof Table)[];
}

export function contentOf<const Table extends object>(
  table: Table,
): readonly (readonly [field: string, content: ContentField])[] {
  return Object.entries(table as Readonly<Record<string, FieldRole | ContentField>>).flatMap(([field, own]) =>
    typeof own === "string" ? [] : [[field, own] as const],
  );
}

/** Null is present, for it says that there is nothing. */
export function pickPresent<Source extends object, Field extends keyof Source>(
  source: Source,
  fields: readonly Field[],
): Pick<Source, Field> {
  const present = fields.filter((field) => source[field] !== undefined).map((field) => [field, source[field]]);
  return Object.fromEntries(present);
}
