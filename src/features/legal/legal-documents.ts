export type LegalDoc = "privacy" | "terms";

export interface LegalDocument {
  title?: string;
  /** `t` is "h2", "li" or "note", and anything else a paragraph. `x` is the text. */
  blocks: readonly { t?: string; x?: string }[];
}

/** The documents come with the program, so they can be read without a network. The compiler checks their form. */
export const legalDocuments: Record<
  LegalDoc,
  { label: string; load(): Promise<{ default: LegalDocument }> }
> = {
  privacy: { label: "Privacy Policy", load: () => import("#assets/legal/privacy.json") },
  terms: { label: "Terms of Use", load: () => import("#assets/legal/terms.json") },
};
