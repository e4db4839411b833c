#pragma once

#include <map>
#include <string>
#include <vector>

/// True when there is nothing but '0' to '9', and so for the empty text.
bool check_digit_str(const char* s);

/// Remove white space in the sense of isspace.
std::string& ltrim(std::string& s);
std::string& rtrim(std::string& s);
std::string& trim(std::string& s);

/// Removes ' ' only, from both ends.
std::string& trim_cpp11(std::string& s);

/// Remove ' ' and '\t'.
void trim_left(char* s);
void trim_right(char* s);

/// Remove ' ', '\t' and the full-width blank of GBK.
void trim_left_bank(char* s);
void trim_right_bank(char* s);

/// Byte by byte, in place; returns `s`.
char* strupr(char* s);

/// Both compare signed bytes: those from 0x80 up are the smallest, and never the largest. 0 when there is none.
unsigned char min_char(const char* s);
unsigned char max_char(const char* s);

/// Appends every field of `s` to `out`, empty ones too; an empty `s` has no field. True when there was a separator.
bool split(const std::string& s, char separator, std::vector<std::string>& out);

/// Reads "key=value;key=value". The first value of a key holds; keys and values are cut to 255 characters.
std::map<std::string, std::string> parse_db_str(const char* text);
