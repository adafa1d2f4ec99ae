/*
 * Shows a sheet that runs the post-quantum self-test on this device and states its result above a
 * fixed explanation. Opening the sheet mounts the component, the component starts the test, and a
 * helper turns its result, or the lack of one so far, into the status line.
 */
import { type PqKatResult, pqKat } from "#crypto/primitives/pq-self-test.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import styles from "./post-quantum-sheet.module.css";

/**
 * Each entry is a pair of a title and a body. The constant assertion keeps them as fixed pairs, so
 * they can be taken apart without undefined checks. The titles also serve as React keys and must
 * stay distinct.
 */
const legs = [
  [
    "Key agreement · ML-KEM-1024 + X25519",
    "Every conversation except the one with :Velmura starts with a post-quantum key exchange beside the classical one (FIPS 203, Level 5). Both must be broken to read it — recorded traffic stays sealed.",
  ],
  [
    "Inside the conversation · ML-KEM-768 ratchet",
    "Every turn folds a fresh post-quantum secret into the keys, so a stolen device state heals against a quantum adversary too.",
  ],
  [
    "Your keys · ML-DSA-65 + Ed25519",
    "The prekeys your account publishes carry a post-quantum signature beside the classical one (FIPS 204), so a quantum computer cannot forge them — and your safety number covers both signing keys.",
  ],
  [
    "Who wrote · sealed sender",
    "Every envelope except those to :Velmura leaves through an anonymous connection, wrapped once more to the recipient’s keys. The relay learns who a message is for and nothing else — not even that it was you. It can still see your address until the private route ships.",
  ],
  [
    "Proved, not promised",
    "NIST’s own known-answer vectors run on this device at every launch. If any of them fail, post-quantum stays off and this sheet says so.",
  ],
] as const;

/** The result of this device's self-test, above what the post-quantum keys protect. */
export function showPqSheet(here: Place): Promise<void> {
  // The empty object stands for the component's props, of which it has none; the title goes to the
  // sheet around it.
  return showVelmuraSheet(here, PostQuantumSheet, {}, { title: "Post-quantum protection" });
}

function PostQuantumSheet() {
  // The empty dependency list means that the read doesn't start again on later renders. The result
  // is undefined until the test has finished.
  const { value: result } = useRead(() => pqKat.run(), []);
  return (
    <div className={styles.sheet}>
      <div className={styles.status} role="status" data-ok={result?.ok}>
        <Icon name={result?.ok ? "verified" : "infoOutlined"} size={20} />
        <Text {...worded(statusOf(result))} />
      </div>
      {legs.map(([title, body]) => (
        <section key={title}>
          <Text as="h3">{title}</Text>
          <Text as="p">{body}</Text>
        </section>
      ))}
    </div>
  );
}

/**
 * Tells three cases apart: no result yet, passed and failed. The missing result must be handled
 * first, or a test still running would be read as a failed one. On failure the code fills {0} and
 * the detail fills {1}, in that order.
 */
function statusOf(result: PqKatResult | undefined): Words {
  if (!result) return "Checking this device…";
  const { ok, code, detail } = result;
  return ok
    ? ["Verified on this device: {0}.", [detail]]
    : ["Not active on this device ({0}: {1}). Chats run on classical encryption until it is.", code, detail];
}
