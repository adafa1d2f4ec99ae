/*
 * Takes an address from a post to the browser in steps: it is trimmed, turned into a page address
 * or refused, shown in a dialog, and then copied, opened or dropped. The dialog, the copy and the
 * browser all get the same page string, so what the user reads is what opens.
 */
import { pageAddress } from "#platform/page-address.ts";
import { copyText } from "#ui/copy-text.ts";
import { velmuraDialog } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack, tellOutcome } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { Text } from "#ui/text/text.tsx";
import styles from "./open-echo-link.module.css";

/** Opens a link that a stranger has written, once the user has seen where it leads. */
export async function openEchoLink(here: Place, address: string | undefined): Promise<void> {
  const written = address?.trim();
  // A missing or blank address ends here without a notice; one that is written but unusable gets
  // the error below.
  if (!written) return;
  const page = pageAddress(written);
  if (!page) {
    showVelmuraSnack(here, "Only web links (http/https) can be opened.", { kind: "error" });
    return;
  }
  const { desk } = here.app.program.platform;
  const chosen = await velmuraDialog(here, {
    icon: "openInNew",
    title: "Leaving Velmura",
    body: <Leaving page={page} />,
    actions: [
      { label: "Copy", answer: "copy" },
      { label: "Stay", answer: "stay" },
      { label: "Open", answer: "open", kind: "primary" },
    ],
  });
  if (chosen === "copy") await copyText(here, page, "Link copied");
  if (chosen !== "open") return;
  // A rejected opening becomes false, so it ends in a notice here and doesn't reach the caller as
  // an error.
  const opened = await desk.open(page).then(
    () => true,
    () => false,
  );
  if (!opened) tellOutcome(here, "Could not open that link.");
}

function Leaving({ page }: { page: string }) {
  return (
    <div className={styles.leaving}>
      <Text as="p">
        This link opens in your browser. Velmura has not checked where it goes beyond its block-list.
      </Text>
      <Text as="p" verbatim className={styles.host} data-testid="leaving-host">
        {new URL(page).host}
      </Text>
      <Text as="p" verbatim selectable className={styles.address}>
        {page}
      </Text>
    </div>
  );
}
