/*
 * Shows the search field with its text kept in local state, empty at first.
 */
import { useState } from "react";
import { VelmuraSearchField } from "./search-field.tsx";

export function SearchFields() {
  const [text, setText] = useState("");
  return <VelmuraSearchField hint="Search languages" value={text} onChange={setText} />;
}
