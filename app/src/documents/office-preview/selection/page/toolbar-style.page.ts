/** The toolbar's style sheet. It lands in pages with rules of their own, so it resets what it relies on. */
export const TOOLBAR_STYLE = `
.file-selection, .file-selection * { box-sizing: border-box; margin: 0; }
.file-selection {
  --surface: #fff; --text: #222; --line: #0000001a; --hover: #0000000f;
  position: fixed; z-index: 2147483000; width: max-content; max-width: calc(100vw - 16px); padding: 4px;
  border: 1px solid var(--line); border-radius: 12px; box-shadow: 0 4px 16px #00000024;
  background: var(--surface); color: var(--text); color-scheme: light; user-select: none;
  font: 13px/20px system-ui, "PingFang SC", "Microsoft YaHei", sans-serif;
}
.file-selection[data-theme="dark"] {
  --surface: #2e2e2e; --text: #f2f2f2; --line: #ffffff24; --hover: #ffffff1a; color-scheme: dark;
}
.file-selection.is-editing { width: 320px; }
.file-selection[hidden], .file-selection [hidden] { display: none !important; }
.file-selection button {
  all: unset; box-sizing: border-box; flex: none; padding: 4px 10px; border-radius: 8px;
  white-space: nowrap; cursor: pointer;
}
.file-selection button:hover, .file-selection button:focus-visible { background: var(--hover); }
.file-selection button:disabled { opacity: 0.35; cursor: default; }
.file-selection .file-selection__first { font-weight: 600; }
.file-selection__row { display: flex; gap: 4px; max-width: 680px; }
.file-selection__actions {
  display: flex; min-width: 0; padding-left: 4px; border-left: 1px solid var(--line);
  overflow-x: auto; scrollbar-width: thin;
}
.file-selection__actions:empty { display: none; }
.file-selection__form { display: flex; gap: 6px; padding: 4px 4px 4px 8px; }
.file-selection.is-multiline .file-selection__form { flex-direction: column; align-items: flex-end; }
.file-selection .file-selection__input {
  position: static; width: 100%; min-width: 0; min-height: 24px; max-height: 100px; padding: 2px 0;
  border: 0; outline: 0; box-shadow: none; background: none; color: inherit; font: inherit;
  resize: none; overflow-y: auto; scrollbar-width: thin; user-select: text;
}
.file-selection button.file-selection__submit {
  display: grid; place-items: center; width: 24px; height: 24px; padding: 0; border-radius: 50%;
  background: var(--text); color: var(--surface);
}
.file-selection__submit svg {
  width: 12px; height: 12px; fill: none; stroke: currentColor;
  stroke-width: 2; stroke-linecap: round; stroke-linejoin: round;
}
.file-selection__notice { max-width: 360px; padding: 4px 10px; overflow-wrap: anywhere; }
.file-selection-highlight {
  position: fixed; z-index: 2147482999; background: #77aaff66; pointer-events: none;
}
::highlight(orvo-file-selection) { background: #77aaff66; }
`
