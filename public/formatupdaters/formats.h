#pragma once
// The kinds of element documents, and the steps that bring older ones up to date.

// Makes all formats known to the data model. Once is enough.
void InstallDocumentFormats();
