/*
 * Loads the state of a profile's verification when the sheet opens and shows what fits it: a ring
 * while waiting, an error, the finished badge, a pending request or the form. The answer to a new
 * request replaces the loaded one, so the sheet moves from the form to the pending view without
 * another load. VerifyStatus works from its props alone, which lets it be shown with sample data
 * too.
 */
import { useEffect, useState } from "react";
import { asInteger, asObject, asText } from "#core/json.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import type { VerifiedKind } from "#records/zidure/verified-marks.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import type { VerifyOutcome } from "../verification.ts";
import styles from "./verified.module.css";
import { VerifiedBadge } from "./verified-badge.tsx";
import { VerifyForm } from "./verify-form.tsx";

/** Shows the owner of a profile whether it is verified, and lets them ask for it. */
export function VerifySheetBody({ echo }: { echo: PublicEcho }) {
  const here = usePlace();
  const { verification } = useAppState().zidure;
  // Neither field set means that the first answer is still on its way, which is when the ring
  // shows.
  const [{ err, st }, setOutcome] = useState<VerifyOutcome>({});
  // The void makes the effect return undefined; React would otherwise get a promise where it
  // expects a cleanup function or nothing.
  useEffect(() => void verification.verifyStatus(echo).then(setOutcome), [verification, echo]);

  // A failed request leaves the outcome alone, so the form stays on screen with the address that
  // was typed, and the reason goes to tellOutcome. Putting the error into the outcome would
  // replace the form with the error text.
  async function ask(kind: VerifiedKind, proof: string): Promise<void> {
    const asked = await verification.verifyAsk(echo, kind, proof);
    if (asked.st) setOutcome({ st: asked.st });
    tellOutcome(here, asked.err, "Sent. Velmura's staff will open that page and check the code.");
  }

  // The code is derived from the profile's id alone, so nothing has to be stored for it between
  // two openings of the sheet.
  if (st) return <VerifyStatus status={st} code={EchoPublicCrypto.verifyCode(echo.id)} onAsk={ask} />;
  return (
    <div className={styles.sheet}>
      {err ? (
        <Text as="p" data-testid="verify-error">
          {err}
        </Text>
      ) : (
        <div className={styles.waiting}>
          <ProgressRing size={28} label="Loading…" />
        </div>
      )}
    </div>
  );
}

interface VerifyStatusProps {
  /** As the service tells it. */
  status: Readonly<Record<string, unknown>>;
  /** What the owner has to show on a page of theirs. */
  code: string;
  onAsk: (kind: VerifiedKind, proof: string) => Promise<void>;
}

/**
 * The order of the checks matters: a verified profile shows its badge whatever its request says,
 * then comes a pending request, and everything else ends at the form. The status is untyped, so
 * its fields are read through the JSON helpers.
 */
export function VerifyStatus({ code, onAsk, status }: VerifyStatusProps) {
  const verified = asText(status.verified);
  const until = asInteger(status.until);
  const request = asObject(status.request);
  const state = asText(request?.state);
  if (verified)
    return (
      <div className={styles.sheet}>
        <div className={styles.line} data-testid="verify-done">
          <VerifiedBadge kind={verified === "business" ? "business" : "person"} size={28} />
          <Text>
            {verified === "business" ? "This profile is a verified business." : "This profile is verified."}
          </Text>
        </div>
        {until !== undefined && (
          <Text as="p" className={styles.muted} slots={[dayOf(until)]} data-testid="verify-until">
            {"The badge runs until {0}."}
          </Text>
        )}
      </div>
    );
  if (state === "pending")
    return (
      <div className={styles.sheet} data-testid="verify-pending">
        <Text as="p">Your request is with Velmura's staff.</Text>
        <Text as="p" className={styles.muted}>
          Keep the code on the page you gave until you hear back.
        </Text>
        <Text as="p" verbatim className={styles.muted}>
          {asText(request?.proof) ?? ""}
        </Text>
      </div>
    );
  // An empty string still counts as declined, so a refusal without a note keeps its heading in the
  // form. Undefined means that there was no refusal to tell of.
  const declined = state === "declined" ? (asText(request?.note) ?? "") : undefined;
  return <VerifyForm code={code} declined={declined} onAsk={onAsk} />;
}

/** "2027-03-09", where the user is. */
function dayOf(seconds: number): string {
  // The service counts in seconds and Date in milliseconds. 1,804,000,000 becomes "2027-03-02" on
  // a device set to UTC; further east it can already be the 3rd.
  const day = new Date(seconds * 1000);
  const two = (number: number) => String(number).padStart(2, "0");
  // getMonth counts from 0, so March comes as 2, becomes 3 and is padded to "03".
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}
