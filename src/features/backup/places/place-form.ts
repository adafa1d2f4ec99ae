import type { Words } from "#ui/language/lang.ts";
import type { PlaceSettings } from "./place.ts";

/** What the form says and asks that adds a place. */
export interface PlaceSetup {
  readonly title: string;
  readonly intro: Words;
  readonly choosesFolder?: boolean;
  readonly fields?: readonly PlaceField[];
  readonly switches?: readonly PlaceSwitch[];
  /** What the user has to allow elsewhere first. Gives what went wrong. */
  readonly signIn?: () => Promise<string | undefined>;
}

/** A field that the user fills in for a place. Its key is that of the setting, or names it in the place's secret. */
export interface PlaceField {
  readonly key: string;
  readonly label: string;
  readonly hint?: string;
  /** Is kept apart from the settings. */
  readonly secret?: boolean;
  readonly keyboard?: "numeric" | "email" | "url";
  readonly lines?: number;
  readonly initial?: string;
  /** What the user should know about what they have typed. */
  readonly warning?: (text: string) => string | undefined;
}

/** A setting that is "1" or "0". */
interface PlaceSwitch {
  readonly key: string;
  readonly title: string;
  readonly subtitle: (on: boolean) => Words;
  /** Being off is something to be warned of. */
  readonly warnsOff?: boolean;
  readonly initial: boolean;
}

/** By the keys of its fields and switches. */
export type FormEntries = Readonly<Record<string, string>>;

export function emptyForm({ fields = [], switches = [] }: PlaceSetup, preset: PlaceSettings): FormEntries {
  const texts = fields.map(({ key, initial = "" }) => [key, preset[key] ?? initial]);
  const choices = switches.map(({ key, initial }) => [key, preset[key] ?? (initial ? "1" : "0")]);
  return Object.fromEntries([...texts, ...choices]);
}

/** What is still to be filled in, by its labels. One of several secrets is enough. */
export function missingFrom({ fields = [] }: PlaceSetup, entries: FormEntries): string[] {
  const isEmpty = ({ key }: PlaceField) => !entries[key]?.trim();
  const secrets = fields.filter(({ secret }) => secret);
  const isOneEnough = secrets.length > 1;
  const missing = fields.filter(
    (field) => isEmpty(field) && !field.label.includes("optional") && !(isOneEnough && field.secret),
  );
  const lacksSecret = isOneEnough && secrets.slice(0, 2).every(isEmpty);
  return [...missing.map(({ label }) => label), ...(lacksSecret ? ["Password or private key"] : [])];
}

/** A single secret is kept as it is, and several as one JSON object. */
export function filledIn({ fields = [], switches = [] }: PlaceSetup, entries: FormEntries) {
  const textOf = ({ key }: { key: string }) => entries[key]?.trim() ?? "";
  const open = [...fields.filter(({ secret }) => !secret), ...switches];
  const secrets = fields.filter(({ secret }) => secret);
  const named = secrets.filter((field, index) => index > 0 || textOf(field) !== "");
  const settings: PlaceSettings = Object.fromEntries(open.map((field) => [field.key, textOf(field)]));
  return {
    settings,
    secret:
      secrets.length > 1
        ? JSON.stringify(Object.fromEntries(named.map((field) => [field.key, textOf(field)])))
        : secrets.map(textOf).join(""),
  };
}
