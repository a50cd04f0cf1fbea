/** What Vantor can take from a server. */
export const LSP_CLIENT_CAPABILITIES = {
  textDocument: {
    synchronization: {
      dynamicRegistration: false,
      willSave: false,
      willSaveWaitUntil: false,
      didSave: true,
    },
    publishDiagnostics: {
      relatedInformation: false,
      tagSupport: false,
      versionSupport: false,
      codeDescriptionSupport: false,
      dataSupport: false,
    },
    hover: { dynamicRegistration: false, contentFormat: ["plaintext", "markdown"] },
    completion: {
      dynamicRegistration: false,
      completionItem: {
        snippetSupport: false,
        commitCharactersSupport: false,
        documentationFormat: ["plaintext", "markdown"],
        deprecatedSupport: false,
        preselectSupport: false,
      },
    },
    definition: { dynamicRegistration: false, linkSupport: true },
  },
  workspace: { workspaceFolders: true },
};
