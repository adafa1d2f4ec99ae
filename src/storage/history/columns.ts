/*
 * Converts flags, lists and maps to column values and back, with lists and maps kept as JSON text.
 * Empty ones are stored as null, and `listOf` and `mapOf` read missing text as empty.
 */
import { asInteger, asMap, asTexts, readJsonList, readJsonObject } from "#core/json.ts";
import type { ChangeTimes } from "#records/last-change.ts";

export function flag(value: boolean): number {
  return value ? 1 : 0;
}

/** Nothing for an empty list. */
export function listText(values: Iterable<string>): string | null {
  const list = [...values];
  return list.length > 0 ? JSON.stringify(list) : null;
}

export function listOf(text: string | null | undefined): string[] {
  return text ? asTexts(readJsonList(text)) : [];
}

export function mapText(map: ReadonlyMap<string, string | number>): string | null {
  return map.size > 0 ? JSON.stringify(Object.fromEntries(map)) : null;
}

/**
 * Values come back as strings even if `mapText` was given numbers: 5 returns as "5".
 */
export function mapOf(text: string | undefined): Map<string, string> {
  const entries = Object.entries((text && readJsonObject(text)) || {});
  return new Map(entries.map(([key, value]) => [key, String(value)]));
}

export function timesOf(text: string | null | undefined): ChangeTimes {
  return asMap(text && readJsonObject(text), asInteger);
}
