// Adds an MCP server, or changes how one is reached.
import { useState } from "react";
import type { McpScope, McpServer, McpServerSpec } from "../../shared/extensions";
import { useT } from "../i18n";
import { Dialog, DialogButtons, ErrorLine, Field, FieldGroup, Input, Segments, Select, useAction } from "../ui";
import { fieldsOf, specOf } from "./mcp-fields";

/**
 * Edits a server as plain text fields and turns them into a spec only on submit. The kind, stdio
 * or http, picks through this table which two fields are shown; the others keep their text in the
 * state. Saving validates first, then looks for a name clash when adding, and only then hands the
 * spec to onSave. A failure at any of these steps appears in the footer and leaves the dialog
 * open.
 */
const LINES = { stdio: ["command", "env"], http: ["url", "headers"] } as const;

// biome-ignore-start lint/suspicious/noTemplateCurlyInString: this is how mcp.json names a variable
const EXAMPLES = {
  command: "npx -y @sentry/mcp-server",
  env: "SENTRY_TOKEN=${SENTRY_TOKEN}",
  url: "https://docs.example/mcp",
  headers: 'Authorization="Bearer ${DOCS_TOKEN}"',
};
// biome-ignore-end lint/suspicious/noTemplateCurlyInString: only the examples

interface McpServerDialogProps {
  /** Null to add one. */
  readonly server: McpServer | null;
  /**
   * Asked on submit, and only when adding; an edited server would find its own name.
   */
  readonly isTaken: (scope: McpScope, name: string) => Promise<boolean>;
  /**
   * Named in the note at the bottom, unless the project is the chosen scope and its file is known.
   */
  readonly userFile: string;
  /** Null unless the project is trusted. */
  readonly projectFile: string | null;
  /**
   * Closing after a successful save is up to this callback, as the dialog does not call onClose
   * then. A rejection is shown in the footer.
   */
  readonly onSave: (scope: McpScope, name: string, spec: McpServerSpec) => Promise<unknown>;
  readonly onClose: () => void;
}

export function McpServerDialog({ server, isTaken, userFile, projectFile, onSave, onClose }: McpServerDialogProps) {
  const t = useT();
  // Fixed while editing, as is the scope: together they say which entry is saved, so changing them
  // would write a different one.
  const [name, setName] = useState(server?.name ?? "");
  const [scope, setScope] = useState(server?.scope ?? "global");
  // One object for both kinds. Switching the kind replaces only that field, so a command typed
  // under stdio is still there after a look at http. The function form converts the spec on the
  // first render only.
  const [fields, setFields] = useState(() => fieldsOf(server?.spec));
  const saving = useAction();
  // The project is offered when its file is known, and also for a server that already belongs to
  // it. Without the second condition the disabled select would hold a value that is missing from
  // its options.
  const scopes: McpScope[] = projectFile !== null || server?.scope === "project" ? ["global", "project"] : ["global"];

  async function save(): Promise<void> {
    const spec = specOf(name, fields);
    // A string in place of a spec is the translation key of what is wrong with the fields. It is
    // thrown before anything is asked or written, and the translated text is what the footer
    // shows.
    if (typeof spec === "string") throw new Error(t(spec));
    // A save would replace that server's command and keys without a word.
    if (!server && (await isTaken(scope, name))) throw new Error(t("mcp.nameTaken", { name }));
    await onSave(scope, name, spec);
  }

  return (
    <Dialog
      wide
      title={server ? t("mcp.editTitle", { name }) : t("mcp.addTitle")}
      footer={
        <>
          <ErrorLine className="gap" text={saving.error} />
          <DialogButtons submit={t(server ? "common.save" : "mcp.addAndConnect")} onCancel={onClose} />
        </>
      }
      onSubmit={() => saving.run(save)}
      onClose={onClose}
    >
      <FieldGroup label={t("mcp.kind")}>
        <Segments
          label={t("mcp.kind")}
          value={fields.kind}
          options={(["stdio", "http"] as const).map((value) => ({ value, label: t(`mcp.${value}`) }))}
          onValue={(kind) => setFields({ ...fields, kind })}
        />
      </FieldGroup>
      <Field label={t("mcp.name")}>
        <Input data-autofocus mono placeholder="sentry" readOnly={server !== null} value={name} onValue={setName} />
      </Field>
      <Field label={t("mcp.saveTo")}>
        <Select
          value={scope}
          options={scopes.map((value) => ({
            value,
            label: t(value === "global" ? "mcp.saveGlobal" : "mcp.saveProject"),
          }))}
          disabled={server !== null}
          onValue={setScope}
        />
      </Field>
      {LINES[fields.kind].map((line) => (
        <Field key={line} label={t(`mcp.${line}`)}>
          <Input
            mono
            placeholder={EXAMPLES[line]}
            value={fields[line]}
            onValue={(text) => setFields({ ...fields, [line]: text })}
          />
        </Field>
      ))}
      <p className="help">{t("mcp.dialogNote", { file: (scope === "project" && projectFile) || userFile })}</p>
    </Dialog>
  );
}
