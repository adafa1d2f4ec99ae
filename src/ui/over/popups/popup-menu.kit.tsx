/*
 * Shows in the kit a button that opens a menu with items, a divider, a heading and a pair of which
 * one is marked as chosen. The button's label then tells which value came back.
 */
import { useState } from "react";
import styles from "../../kit/kit.module.css";
import { Text } from "../../text/text.tsx";
import { useMenu } from "./popup-menu.tsx";

export function Menus() {
  const openMenu = useMenu();
  const [chosen, setChosen] = useState("none");
  return (
    <button
      type="button"
      className={styles.opener}
      onClick={async ({ currentTarget }) => {
        const value = await openMenu(currentTarget, {
          name: "Examples",
          entries: [
            { value: "person", label: "With an icon", icon: "person" },
            { value: "plain", label: "Without one" },
            "divider",
            { heading: "One of two" },
            { value: "one", label: "One", chosen: false, weight: 500 },
            { value: "two", label: "Two", verbatim: true, chosen: true, weight: 700 },
          ],
        });
        // Leaving the menu without a choice sets this back to "none", whatever was chosen before.
        setChosen(value ?? "none");
      }}
    >
      <Text slots={[chosen]}>{"Open a menu (chosen: {0})"}</Text>
    </button>
  );
}
