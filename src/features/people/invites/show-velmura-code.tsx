/*
 * Shows the short code of the account in a sheet, with a button that copies it and, if the build
 * names a website, the controls for signing in there. The code and the website can each be missing
 * without the other, so the body checks them separately and leaves out whatever depends on the
 * missing one.
 */
import { websiteOf } from "#build";
import { displayCode } from "#crypto/identity/velmura-code.ts";
import { useApp } from "#ui/app-scope.tsx";
import { copyText } from "#ui/copy-text.ts";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { WebsiteSignIn } from "../website/website-sign-in.tsx";
import styles from "./show-velmura-code.module.css";

/** The short code of the account, and where its people are signed in with it. */
export function showVelmuraCodeSheet(here: Place): Promise<void> {
  return showVelmuraSheet(here, VelmuraCodeSheetBody, {}, { title: "Velmura code" });
}

function VelmuraCodeSheetBody() {
  const here = usePlace();
  const { build } = here.app.program;
  const site = websiteOf(build);
  // Read through useApp, so that a sheet opened before the account exists shows the code as soon
  // as there is one.
  const given = useApp(({ website }) => website.myVelmuraCode);
  // Grouped for reading, as "0QVB7CRYTN" becomes "0QVB7-CRYTN". The same form is shown and copied.
  const code = given && displayCode(given);
  // The fallback only satisfies the type: the copy button isn't drawn without a code.
  const copy = useAction(() => copyText(here, code ?? "", "Velmura code copied"));

  return (
    <div className={styles.sheet}>
      {code && (
        <Text verbatim as="p" className={styles.code} data-testid="velmura-code-big">
          {code}
        </Text>
      )}
      {site ? (
        <Text as="p" slots={[site]}>
          {
            "Ten characters made from your account ID. Use it to sign in to {0}: Support, the roadmap and the blog. Nobody can find you, add you or message you with it."
          }
        </Text>
      ) : (
        <Text as="p">
          Ten characters made from your account ID. Nobody can find you, add you or message you with it.
        </Text>
      )}
      {code && (
        <VelmuraButton
          label="Copy"
          icon="contentCopy"
          kind="secondary"
          onPressed={copy.run}
          testId="velmura-code-copy"
        />
      )}
      {site && <WebsiteSignIn site={site} />}
    </div>
  );
}
