/*
 * Shows the website's sign-in code after the user has proved who they are. `showWebSigninCode`
 * first makes sure that this device holds the website key, then asks for biometrics or the PIN,
 * and opens the sheet only if the place it came from still exists. While the sheet is open, its
 * body computes the code afresh every second from the relay's time.
 */
import { useEffect, useState } from "react";
import { askOwnPin } from "#features/security/owner/own-pin-sheet.ts";
import { copyText } from "#ui/copy-text.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./web-code-sheet.module.css";

/** The digits change after so many seconds. */
const step = 30;

/** Shows the six digits that the website asks for, once the user has shown who they are. */
export async function showWebSigninCode(here: Place, sid4: string): Promise<void> {
  if (!here.app.website.webKeyHere) {
    return tellOutcome(
      here,
      "This device does not hold the website key. Turn website sign-in on here: Settings → Account → Velmura code.",
    );
  }
  // The proof can take a while, so `here.gone` is checked again after it, and no code is shown
  // over a screen the user has left.
  if (!(await proveForWebCode(here)) || here.gone) return;
  await showVelmuraSheet(here, WebCodeBody, { sid4 }, { title: "Your website code" });
}

/**
 * Biometrics are offered if the device has them and the PIN isn't due this week. If they fail or
 * are declined, the PIN is asked for instead, so a failed scan doesn't end the attempt.
 */
async function proveForWebCode(here: Place): Promise<boolean> {
  const { appLock, biometrics } = here.app;
  const offered = (await biometrics.hasBiometrics()) && !(await appLock.pinDueThisWeek());
  const reason = "Show the code for the Velmura website";
  if (offered && !here.gone && (await biometrics.authenticate(reason))) return true;
  if (here.gone) return false;
  // Without a PIN there is nothing left to prove oneself with, so the user is told where to set
  // one.
  if (!appLock.hasAppPin) {
    tellOutcome(here, "Set a Velmura PIN first: Settings → Account.");
    return false;
  }
  return askOwnPin(here, "To show the website code, type your Velmura PIN.");
}

function WebCodeBody({ sid4 }: { sid4: string }) {
  const here = usePlace();
  const { app } = here;
  const [{ code, left }, show] = useState<{ code?: string | undefined; left: number }>({ left: step });
  useEffect(() => {
    const read = async () => {
      // The website checks the digits by its own time. The relay's time is used because this
      // device's clock may be wrong.
      const now = app.connection.toldByRelay;
      const seconds = Math.floor(now / 1000);
      // At second 95 the remainder is 5, so 25 seconds are left. Right on a change, at 90, it
      // shows 30, and it never reaches 0.
      show({ code: await app.website.webSignInCode(now), left: step - (seconds % step) });
    };
    const refresh = () => app.aside("web_code_fail", read());
    refresh();
    // The first code appears without waiting for this check; if the check corrects the time, the
    // next tick shows it.
    app.aside("web_code_fail", app.connection.checkClock());
    const timer = app.clock.every(1000, refresh);
    return () => timer.stop();
  }, [app]);
  // Copies the bare digits: a code shown as "123 456" is copied as "123456".
  const copy = useAction(() => copyText(here, code ?? "", "Code copied"));
  return (
    <div className={styles.sheet}>
      <Text as="p" slots={[sid4]}>
        {
          "Request {0}. Check that the website shows the same four characters, then type these six digits there."
        }
      </Text>
      <Text verbatim className={styles.code} data-testid="web-code">
        {code ? `${code.slice(0, 3)} ${code.slice(3)}` : "— — —"}
      </Text>
      <Text as="p">{`Changes in ${left} s`}</Text>
      <VelmuraButton label="Copy" icon="contentCopy" onPressed={code ? copy.run : undefined} />
    </div>
  );
}
