#include "formula/lexer/keywords.h"

namespace varnock {

const WordTable& commonKeywords() {
    static constexpr WordEntry words[] = {
        {u"shared", 15},   {u"global", 16},     {u"local", 17},   {u"range", 27}, {u"not", 37},
        {u"to", 47},       {u"_to", 48},        {u"to_", 49},     {u"_to_", 50},  {u"upTo", 51},
        {u"upTo_", 52},    {u"upFrom", 53},     {u"upFrom_", 54}, {u"is", 55},    {u"in", 56},
        {u"and", 63},      {u"or", 64},         {u"xor", 65},     {u"eqv", 66},   {u"imp", 67},
        {u"mod", 42},      {u"if", 68},         {u"then", 69},    {u"else", 70},  {u"do", 73},
        {u"for", 74},      {u"while", 75},      {u"exit", 78},    {u"step", 81},  {u"select", 82},
        {u"case", 83},     {u"startsWith", 91}, {u"like", 90},    {u"redim", 92}, {u"preserve", 93},
        {u"function", 12}, {u"optional", 13},   {u"option", 9},   {u"loop", 77}};
    static const WordTable table(words);
    return table;
}

const WordTable& declarationWords() {
    static constexpr WordEntry words[] = {{u"numberVar", 20}, {u"currencyVar", 21}, {u"booleanVar", 22},
                                          {u"dateVar", 23},   {u"timeVar", 24},     {u"dateTimeVar", 25},
                                          {u"stringVar", 26}, {u"array", 28},       {u"default", 84}};
    static const WordTable table(words);
    return table;
}

const WordTable& basicKeywords() {
    static constexpr WordEntry words[] = {
        {u"dim", 18},     {u"as", 19},   {u"number", 20}, {u"double", 20},   {u"currency", 21},
        {u"boolean", 22}, {u"date", 23}, {u"time", 24},   {u"dateTime", 25}, {u"string", 26},
        {u"elseIf", 71},  {u"end", 72},  {u"until", 76},  {u"wend", 79},     {u"next", 80},
        {u"rem", 85},     {u"let", 86},  {u"call", 87}};
    static const WordTable table(words);
    return table;
}

const WordTable& booleanWords() {
    static constexpr WordEntry words[] = {{u"True", 1}, {u"False", 0}, {u"Yes", 1}, {u"No", 0}};
    static const WordTable table(words);
    return table;
}

const WordTable& firstSyntaxFunctions() {
    static constexpr WordEntry words[] = {
        {u"Date", 117}, {u"Time", 118}, {u"DateTime", 119}, {u"Previous", 4}, {u"Next", 5}};
    static const WordTable table(words);
    return table;
}

const WordTable& basicFunctions() {
    static constexpr WordEntry words[] = {{u"Array", 85}, {u"PreviousValue", 4}, {u"NextValue", 5}};
    static const WordTable table(words);
    return table;
}

}  // namespace varnock
