import type { V4Form } from "#records/zidure/form-limits.ts";

/** What users call the posts of a form. */
export function v4FormName(form: V4Form): "Clips" | "Chapters" {
  return form === "chapter" ? "Chapters" : "Clips";
}
