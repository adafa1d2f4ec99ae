/*
 * Collects what a request for verification needs: the kind of profile and the address of a page
 * that shows the code. Both live in this component's state and go to onAsk when the button is
 * pressed, while the code and the note on an earlier refusal come in from the parent. The form
 * does no sending and shows no result itself; it only reflects whether onAsk is still running.
 */
import { useState } from "react";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { VerifiedKind } from "#records/zidure/verified-marks.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { SettingsRadioMark } from "#ui/settings/settings-choice.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./verified.module.css";
import { VerifiedBadge } from "./verified-badge.tsx";

interface VerifyFormProps {
  /**
   * Shown and copied exactly as given, and marked verbatim because it is not a text to translate.
   */
  code: string;
  /** What the staff said of an earlier request that they didn't approve. */
  declined: string | undefined;
  /**
   * Its promise has to last as long as the request does, since the button stays off and reads
   * "Sending…" until it settles.
   */
  onAsk: (kind: VerifiedKind, proof: string) => Promise<void>;
}

/**
 * The value, the label and the explaining line of a choice, in that order. The const assertion
 * keeps the first entry a literal, which lets it pass as a VerifiedKind to setKind and to the
 * badge.
 */
const kinds = [
  ["person", "A person", "Someone the public knows by name"],
  ["business", "A business", "A company, a brand or an organisation"],
] as const;

/**
 * The refusal has three cases: undefined shows nothing, an empty string shows the heading alone,
 * and any other text shows the heading with the staff's words under it.
 */
export function VerifyForm({ code, declined, onAsk }: VerifyFormProps) {
  const { program } = useAppState();
  const [kind, setKind] = useState<VerifiedKind>("person");
  const [proof, setProof] = useState("");
  // Takes the kind and the address as they stand at this render, and hands the address over
  // untrimmed; verifyAsk trims it before it checks and signs.
  const ask = useAction(() => onAsk(kind, proof));
  // Trims first, as verifyAsk does, so a pasted address with a space at its end counts here just
  // as it does there. Leaving out the busy check would let a second press send the same request
  // again.
  const isReady = EchoPublicCrypto.verifyProofOk(proof.trim()) && !ask.busy;
  return (
    <div className={styles.sheet}>
      {declined !== undefined && (
        <div data-testid="verify-declined">
          <Text as="strong">Your last request was not approved.</Text>
          {declined && (
            <Text as="p" verbatim className={styles.muted}>
              {declined}
            </Text>
          )}
        </div>
      )}
      <Text as="p" className={styles.muted}>
        Velmura's staff check that this profile is run by who it says. No document is asked for: the proof is
        a public page of your own.
      </Text>
      <div role="radiogroup">
        {kinds.map(([one, label, note]) => (
          // biome-ignore lint/a11y/useSemanticElements: it holds a badge and two lines of text
          <button
            key={one}
            type="button"
            className={styles.kind}
            role="radio"
            aria-checked={one === kind}
            data-testid={`verify-kind-${one}`}
            onClick={() => setKind(one)}
          >
            <SettingsRadioMark selected={one === kind} />
            <span className={styles.texts}>
              <span className={styles.label}>
                <Text>{label}</Text>
                <VerifiedBadge kind={one} size={16} />
              </span>
              <Text className={styles.muted}>{note}</Text>
            </span>
          </button>
        ))}
      </div>
      <Text as="p" className={styles.muted}>
        1 · Put this code on your own website or a known social profile:
      </Text>
      <div className={styles.line}>
        <Text verbatim selectable className={styles.code} data-testid="verify-code">
          {code}
        </Text>
        <IconButton
          icon="contentCopy"
          label="Copy"
          data-testid="verify-copy"
          onClick={() => program.platform.desk.copy(code)}
        />
      </div>
      <Text as="p" className={styles.muted}>
        2 · Paste that page's address:
      </Text>
      <TextField
        name="Address of the page"
        hint="https://"
        value={proof}
        onChange={setProof}
        maxLength={300}
        keyboardType="url"
        plain
        autofocus
        testId="verify-proof"
      />
      <VelmuraButton
        label={ask.busy ? "Sending…" : "Ask to be verified"}
        onPressed={isReady ? ask.run : undefined}
        testId="verify-ask"
      />
    </div>
  );
}
