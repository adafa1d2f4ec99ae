/*
 * Offers buttons that open a short sheet, a long one and a menu, once on their own and once within
 * `PopupSheets`. Each set of buttons reads its own place and hands it to the functions that open
 * something. What a sheet contains can open a further one in the same way, and the menu closes
 * with the text that was picked.
 */
import type { PageProps } from "../app/pages.ts";
import { SheetCloseButton } from "./corner-close.tsx";
import { PopupSheets, usePlace } from "./place-scope.tsx";
import { SheetGrabber, showVelmuraModal, showVelmuraSheet } from "./sheets.tsx";
import { Text } from "./text.tsx";

export function Sheets() {
  return (
    <>
      <Openers />
      <PopupSheets>
        <Openers />
      </PopupSheets>
    </>
  );
}

function Openers() {
  // Read while rendering and kept for the click handlers, since a hook can't be called from within
  // them.
  const here = usePlace();
  return (
    <p>
      <button
        type="button"
        onClick={() => showVelmuraSheet(here, Story, { lines: 2 }, { title: "A sheet with a title" })}
      >
        <Text>Open a sheet</Text>
      </button>{" "}
      <button
        type="button"
        onClick={() =>
          showVelmuraSheet(
            here,
            Story,
            { lines: 40 },
            { title: "A long one, whose title is long too and goes on for a while" },
          )
        }
      >
        <Text>Open a long one</Text>
      </button>{" "}
      <button type="button" onClick={() => showVelmuraModal(here, Choices, {}, { menu: true })}>
        <Text>Open a menu sheet</Text>
      </button>
    </p>
  );
}

function Story({ lines }: { lines: number }) {
  // Taken from where this content is rendered, not from the button that opened it. The next sheet
  // holds a `Story` too, so one can go on opening more.
  const here = usePlace();
  // Without `pre-line` the breaks in the repeated text would collapse into spaces.
  return (
    <div style={{ padding: "4px 20px 20px", whiteSpace: "pre-line" }}>
      <Text as="p">{"Say things to each other, and to nobody else.\n".repeat(lines)}</Text>
      <button type="button" onClick={() => showVelmuraSheet(here, Story, { lines: 1 }, { title: "Another" })}>
        <Text>Open another</Text>
      </button>
    </div>
  );
}

function Choices({ close }: PageProps<string>) {
  // The picked text goes to `close`; the opener above makes no use of it.
  return (
    <div style={{ padding: "10px 16px 16px" }}>
      <SheetGrabber />
      <div style={{ display: "flex", justifyContent: "space-between" }}>
        <Text as="h2">Choose one</Text>
        <SheetCloseButton />
      </div>
      {["One", "Two", "Three"].map((choice) => (
        <button
          key={choice}
          type="button"
          onClick={() => close(choice)}
          style={{ display: "block", height: 48 }}
        >
          <Text>{choice}</Text>
        </button>
      ))}
    </div>
  );
}
