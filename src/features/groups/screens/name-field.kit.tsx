/*
 * Shows `NameField` with a state of its own, so it can be typed in by itself.
 */
import { useState } from "react";
import kit from "#ui/kit/kit.module.css";
import { NameField } from "./name-field.tsx";

export function NameOfAGroup() {
  const [name, setName] = useState("");
  return (
    <div className={kit.column}>
      <NameField value={name} onChanged={setName} />
    </div>
  );
}
