#pragma once
// Writes element documents (models, maps, texture settings) as text.
//
//   ElementDocument("ktex", 1, Element("CDmeKtex", {Value("m_bNoLod", "bool", "1")}))

#include <string>
#include <string_view>
#include <vector>

// Each returns a piece of text for the next.
std::string Element(std::string_view type, const std::vector<std::string>& attributes);
std::string Value(std::string_view name, std::string_view type, std::string_view value);
std::string Child(std::string_view name, const std::string& element);
std::string Children(std::string_view name, const std::vector<std::string>& elements);
// `type` is that of one value, such as "int".
std::string Values(std::string_view name, std::string_view type, const std::vector<std::string>& values);

// The whole file, indented.
std::string ElementDocument(std::string_view format, int version, const std::string& root);
