/*
 * Shows examples of sheets in the kit, which the tests of the sheets also drive. `Sheets` opens
 * the examples, `Story` fills a sheet with as much text as it is told, and `Choices` is a small
 * modal that closes with the value of the tapped button. The tests find the openers and buttons by
 * their labels, so a label changed here has to be changed there too.
 */
import type { PageProps } from "#core/pages.ts";
import styles from "../../kit/kit.module.css";
import { Openers } from "../../kit/openers.tsx";
import { Text } from "../../text/text.tsx";
import { velmuraConfirm } from "../dialogs/dialogs.tsx";
import { usePlace } from "../place-scope.tsx";
import { SheetCloseButton } from "./corner-close.tsx";
import { SheetGrabber, showVelmuraModal, showVelmuraSheet } from "./sheets.tsx";

export function Sheets() {
  const here = usePlace();
  const long = { title: "A long one, whose title is long too and goes on for a while" };
  return (
    <Openers
      of={{
        "A sheet": () => showVelmuraSheet(here, Story, { lines: 2 }, { title: "A sheet" }),
        "A long sheet": () => showVelmuraSheet(here, Story, { lines: 60 }, long),
        "A menu": () => showVelmuraModal(here, Choices, {}, { menu: true }),
        "A sheet that has to be answered": () =>
          showVelmuraModal(here, Choices, {}, { isDismissible: false }),
      }}
    />
  );
}

/**
 * The test of pulling needs the example with 60 lines to be long enough to scroll. From within, a
 * story opens another one with a single line, which shows how a short sheet covers the one below
 * it.
 */
function Story({ lines }: { lines: number }) {
  const here = usePlace();
  return (
    <div style={{ padding: "4px 20px 20px", whiteSpace: "pre-line" }}>
      <Text as="p">{"Say things to each other, and to nobody else.\n".repeat(lines)}</Text>
      <Openers
        of={{
          "Another sheet": () => showVelmuraSheet(here, Story, { lines: 1 }, { title: "Another sheet" }),
          "A question": () =>
            velmuraConfirm(here, {
              icon: "info",
              title: "Is it?",
              body: "Or isn't it?",
              confirmLabel: "It is",
            }),
        }}
      />
    </div>
  );
}

function Choices({ close }: PageProps<string>) {
  return (
    <div style={{ padding: "10px 20px 20px" }}>
      <SheetGrabber />
      <div style={{ display: "flex", justifyContent: "space-between" }}>
        <Text as="h2">Choose one</Text>
        <SheetCloseButton />
      </div>
      <div className={styles.column}>
        {["One", "Two", "Three"].map((choice) => (
          <button key={choice} type="button" className={styles.opener} onClick={() => close(choice)}>
            <Text>{choice}</Text>
          </button>
        ))}
      </div>
    </div>
  );
}
