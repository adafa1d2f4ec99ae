import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./acceptance-line.module.css";
import { type LegalDoc, legalDocuments } from "./legal-documents.ts";
import { showLegal } from "./show-legal.ts";

const slots: Partial<Record<string, LegalDoc>> = { "{0}": "terms", "{1}": "privacy" };

/** A sentence in which "{0}" is a link to the terms of use, and "{1}" one to the privacy policy. */
export function AcceptanceLine({ children }: { children: string }) {
  const here = usePlace();
  // The sentence is translated as a whole, so each language puts the links where it needs them.
  const pieces = useLang()
    .tx(children)
    .split(/(\{\d\})/);
  return (
    <div className={styles.line}>
      {pieces.map((piece) => {
        const doc = slots[piece];
        if (!doc) return piece;
        return (
          <button key={doc} type="button" onClick={() => showLegal(here, doc)}>
            <Text>{legalDocuments[doc].label}</Text>
          </button>
        );
      })}
    </div>
  );
}
