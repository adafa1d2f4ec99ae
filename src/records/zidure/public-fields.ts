import { JsonObject } from "#core/json-object.ts";

const usualLength = 2000;
const mostItems = 100;
/** The last moment that a date can tell of. Nothing is counted as far as that. */
const most = 8.64e15;

/**
 * The fields of a public record, as the service sends them or as they were stored. One of another kind or size makes
 * the whole record unreadable; one that is absent has a usual value.
 */
export class PublicFields extends JsonObject {
  short(name: string, most = usualLength): string | undefined {
    const text = this.textOrNone(name);
    if (text !== undefined && text.length > most) throw new Error(`"${name}" is too long`);
    return text;
  }

  /** Without its fraction. */
  whole(name: string, usual: number): number {
    return this.wholeOrNone(name) ?? usual;
  }

  wholeOrNone(name: string): number | undefined {
    const value = this.numberOrNone(name);
    return value === undefined ? undefined : Math.trunc(Math.min(Math.max(value, -most), most));
  }

  flag(name: string): boolean {
    return this.get(name) === true;
  }

  texts(name: string, most = mostItems): string[] {
    const texts = (this.listOrNone(name) ?? []).slice(0, most).map(String);
    if (texts.some((text) => text.length > usualLength)) throw new Error(`"${name}" is too long`);
    return texts;
  }

  /** A text that says something, and nothing for whatever else stands there. */
  filled(name: string): string | undefined {
    const value = this.get(name);
    return typeof value === "string" && value !== "" && value.length <= usualLength ? value : undefined;
  }
}
